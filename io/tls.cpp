#include "io/tls.h"

#include <openssl/ssl.h>

#include "support/check.h"

namespace quillmere {

void FreeTlsContext::operator()(ssl_ctx_st* context) const { SSL_CTX_free(context); }

TlsContext make_tls_client_context() {
    TlsContext context(SSL_CTX_new(TLS_client_method()));
    QUOR_CHECK(context && SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION) &&
               SSL_CTX_set_ciphersuites(context.get(), tls::suites_13) &&
               SSL_CTX_set_cipher_list(context.get(), tls::suites_12) &&
               SSL_CTX_set1_groups_list(context.get(), tls::groups) &&
               SSL_CTX_set1_sigalgs_list(context.get(), tls::signatures));
    SSL_CTX_set_default_verify_paths(context.get());
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    return context;
}

}
