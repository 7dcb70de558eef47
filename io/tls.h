#pragma once

#include <memory>
#include <string>
#include <vector>

#include "io/io_error.h"

struct bio_st;
struct ssl_st;
struct ssl_ctx_st;

namespace quillmere {

/// What every TLS client of the program offers, in this order and in the words of OpenSSL.
namespace tls {
constexpr const char* suites_13 = "TLS_AES_256_GCM_SHA384:TLS_AES_128_GCM_SHA256:TLS_CHACHA20_POLY1305_SHA256";
constexpr const char* suites_12 =
    "ECDHE-ECDSA-AES256-GCM-SHA384:ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-ECDSA-CHACHA20-POLY1305:"
    "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-RSA-AES128-GCM-SHA256:ECDHE-RSA-CHACHA20-POLY1305";
constexpr const char* groups = "X25519:P-256:P-384";
constexpr const char* signatures =
    "ecdsa_secp384r1_sha384:ecdsa_secp256r1_sha256:ecdsa_secp521r1_sha512:ed25519:rsa_pss_rsae_sha512:"
    "rsa_pss_rsae_sha384:rsa_pss_rsae_sha256:rsa_pkcs1_sha512:rsa_pkcs1_sha384:rsa_pkcs1_sha256";
}

struct TlsOptions {
    std::string server_name;                // what the server's certificate must be for; see is_server_name()
    std::vector<std::string> alpn;          // protocols to offer, the best first
    std::vector<std::string> certificates;  // PEM: authorities that are trusted, too
};

/// Whether a text is an address or what can be the name of a host.
bool is_server_name(const std::string& name);

struct FreeTls {
    void operator()(ssl_st* session) const;
    void operator()(ssl_ctx_st* context) const;
};
/// One end of an encrypted connection.
using TlsSession = std::unique_ptr<ssl_st, FreeTls>;

/// The context of all connections, made when the first one asks. It takes no server without a valid certificate.
ssl_ctx_st* tls_client_context();
/// A client that is to begin with the handshake. `below` carries its bytes; the session owns it, also when this fails.
Io<TlsSession> make_tls_session(const TlsOptions& options, bio_st* below);
/// Why a call of OpenSSL has just failed, unless it was a system call that did.
IoError tls_error(const ssl_st* session);

}
