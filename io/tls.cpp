#include "io/tls.h"

#include <netinet/in.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <resolv.h>

#include "io/address.h"
#include "io/certificates.h"
#include "support/crypto.h"

namespace quillmere {

void FreeTls::operator()(ssl_st* session) const { SSL_free(session); }
void FreeTls::operator()(ssl_ctx_st* context) const { SSL_CTX_free(context); }

bool is_server_name(const std::string& name) {
    return Address::parse(name, 0) || (!name.empty() && name.find('\0') == std::string::npos && res_hnok(name.c_str()));
}

ssl_ctx_st* tls_client_context() {
    static ssl_ctx_st* const context = [] {
        // Reading the system's settings would take longer than the rest, and they say nothing that isn't said here.
        OPENSSL_init_ssl(OPENSSL_INIT_NO_LOAD_CONFIG, nullptr);
        ssl_ctx_st* const made = SSL_CTX_new(TLS_client_method());
        crypto::need(made && SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION) &&
                     SSL_CTX_set_ciphersuites(made, tls::suites_13) && SSL_CTX_set_cipher_list(made, tls::suites_12) &&
                     SSL_CTX_set1_groups_list(made, tls::groups) && SSL_CTX_set1_sigalgs_list(made, tls::signatures));
        SSL_CTX_set_cert_store(made, make_certificate_store({}).value().release());
        SSL_CTX_set_verify(made, SSL_VERIFY_PEER, nullptr);
        SSL_CTX_set_session_cache_mode(made, SSL_SESS_CACHE_OFF);
        SSL_CTX_set_options(made, SSL_OP_NO_RENEGOTIATION);
        // Writes go on with the rest of a text, from wherever it then is.
        SSL_CTX_set_mode(made, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
        SSL_CTX_set_read_ahead(made, 1);
        return made;
    }();
    return context;
}

namespace {

/// The list as the handshake has it: each name behind its length.
Io<std::string> alpn_list(const std::vector<std::string>& protocols) {
    std::string list;
    for (const std::string& each : protocols) {
        if (each.empty() || each.size() > 255)
            return std::unexpected(IoError{io_code::invalid_data, "invalid ALPN protocol name"});
        list += static_cast<char>(each.size()) + each;
    }
    return list;
}

}

Io<TlsSession> make_tls_session(const TlsOptions& options, bio_st* below) {
    TlsSession session(SSL_new(tls_client_context()));
    crypto::need(session != nullptr);
    SSL_set_bio(session.get(), below, below);
    SSL_set_connect_state(session.get());

    X509_VERIFY_PARAM* const checks = SSL_get0_param(session.get());
    if (Address::parse(options.server_name, 0)) {
        crypto::need(X509_VERIFY_PARAM_set1_ip_asc(checks, options.server_name.c_str()));  // else any server would do
    } else {
        // A dot at the end says that the name is whole; certificates do without.
        const std::string name = options.server_name.substr(0, options.server_name.find_last_not_of('.') + 1);
        SSL_set_tlsext_host_name(session.get(), name.c_str());
        // Without a name OpenSSL would take any server.
        if (name.empty() || !X509_VERIFY_PARAM_set1_host(checks, name.c_str(), name.size()))
            return std::unexpected(
                IoError{io_code::invalid_data, "invalid TLS server name '" + options.server_name + "'"});
        X509_VERIFY_PARAM_set_hostflags(checks,
                                        X509_CHECK_FLAG_NEVER_CHECK_SUBJECT | X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    }
    if (!options.certificates.empty()) {
        auto store = make_certificate_store(options.certificates);
        if (!store) {
            store.error().text.insert(0, "invalid CA certificate: ");
            return std::unexpected(std::move(store.error()));
        }
        SSL_set1_verify_cert_store(session.get(), store->get());
        X509_VERIFY_PARAM_set_flags(checks, X509_V_FLAG_PARTIAL_CHAIN);  // each of them will do, whoever has signed it
    }
    const auto alpn = alpn_list(options.alpn);
    if (!alpn) return std::unexpected(alpn.error());
    SSL_set_alpn_protos(session.get(), reinterpret_cast<const unsigned char*>(alpn->data()),
                        static_cast<unsigned>(alpn->size()));
    return session;
}

IoError tls_error(const ssl_st* session) {
    const unsigned long error = ERR_peek_last_error();
    const int reason = ERR_GET_REASON(error);
    if (!error || reason == SSL_R_UNEXPECTED_EOF_WHILE_READING)
        return {io_code::unexpected_eof, "peer closed connection without sending TLS close_notify"};
    if (reason == SSL_R_CERTIFICATE_VERIFY_FAILED)
        return {io_code::invalid_data, X509_verify_cert_error_string(SSL_get_verify_result(session))};
    const char* const text = ERR_reason_error_string(error);
    return {io_code::invalid_data, text ? text : "TLS failure"};
}

}
