#pragma once

#include <netinet/in.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <mutex>
#include <string>
#include <thread>

#include "support/check.h"

namespace quillmere {

/// Gives a TCP socket any free port of 127.0.0.1. Until it listens, connections are refused there, and nobody else can
/// have the port.
inline std::uint16_t take_port(int socket) {
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    QUOR_CHECK(bind(socket, reinterpret_cast<sockaddr*>(&address), size) == 0);
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

/// An authority and the servers that it vouches for, each on a thread of its own. A server sends back what it gets.
class TlsPeer {
public:
    enum Manner { Echoes, EndsBehindAnEcho, WantsACertificate, CutsTheHandshake, CutsTheConnection, SaysNothing };
    struct Options {
        std::string names = "DNS:localhost,IP:127.0.0.1";
        long valid_for = 3600;     // seconds; an expired certificate: below 0
        bool self_signed = false;  // the authority doesn't know it
        Manner manner = Echoes;
        std::string alpn;  // the one protocol that it speaks
        int version = TLS1_3_VERSION;
    };

    explicit TlsPeer(Options options) : options_(std::move(options)) {
        std::signal(SIGPIPE, SIG_IGN);
        EVP_PKEY* const key = EVP_EC_gen("P-256");
        X509* const certificate = make_certificate(options_.names, options_.valid_for, key, options_.self_signed);
        QUOR_CHECK(SSL_CTX_use_certificate(context_, certificate) && SSL_CTX_use_PrivateKey(context_, key) &&
                   SSL_CTX_set_max_proto_version(context_, options_.version));
        X509_free(certificate), EVP_PKEY_free(key);
        if (options_.manner == WantsACertificate)
            SSL_CTX_set_verify(context_, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
        SSL_CTX_set_alpn_select_cb(
            context_,
            [](SSL*, const unsigned char** chosen, unsigned char* size, const unsigned char* offered, unsigned length,
               void* peer) {
                const std::string& alpn = static_cast<TlsPeer*>(peer)->options_.alpn;
                const std::string own = static_cast<char>(alpn.size()) + alpn;
                // What is chosen lies in the first list.
                const int found = SSL_select_next_proto(const_cast<unsigned char**>(chosen), size, offered, length,
                                                        reinterpret_cast<const unsigned char*>(own.data()),
                                                        static_cast<unsigned>(own.size()));
                return !alpn.empty() && found == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_NOACK;
            },
            this);
        port = take_port(socket_);
        QUOR_CHECK(::listen(socket_, 8) == 0);
        thread_ = std::thread([this] { serve(); });
    }
    ~TlsPeer() {
        use(-1);
        shutdown(socket_, SHUT_RDWR);
        thread_.join();
        close(socket_), SSL_CTX_free(context_);
    }

    /// The authority's certificate as PEM.
    static std::string authority_certificate() {
        BIO* const memory = BIO_new(BIO_s_mem());
        PEM_write_bio_X509(memory, authority().certificate);
        char* text;
        const long size = BIO_get_mem_data(memory, &text);
        const std::string pem(text, static_cast<std::size_t>(size));
        BIO_free(memory);
        return pem;
    }

    std::uint16_t port;

private:
    struct Authority {
        EVP_PKEY* key = EVP_EC_gen("P-256");
        X509* certificate = nullptr;
    };
    static const Authority& authority() {
        static const Authority made = [] {
            Authority authority;
            authority.certificate = make_certificate("", 3600, authority.key, true);
            return authority;
        }();
        return made;
    }
    static X509* make_certificate(const std::string& names, long valid_for, EVP_PKEY* key, bool self_signed) {
        X509* const made = X509_new();
        X509_set_version(made, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(made), 1);
        X509_gmtime_adj(X509_getm_notBefore(made), -7200);
        X509_gmtime_adj(X509_getm_notAfter(made), valid_for);
        const std::string name = names.empty() ? "Test authority" : "Test server";
        X509_NAME_add_entry_by_txt(X509_get_subject_name(made), "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
        X509_set_issuer_name(made, X509_get_subject_name(self_signed ? made : authority().certificate));
        X509_set_pubkey(made, key);
        X509_EXTENSION* const extension =
            X509V3_EXT_conf_nid(nullptr, nullptr, names.empty() ? NID_basic_constraints : NID_subject_alt_name,
                                names.empty() ? "critical,CA:TRUE" : names.c_str());
        X509_add_ext(made, extension, -1);
        X509_EXTENSION_free(extension);
        X509_sign(made, self_signed ? key : authority().key, EVP_sha256());
        return made;
    }

    /// Notes the connection that is served; the end, -1, ends it, and whichever comes later.
    void use(int connection) {
        const std::lock_guard lock(mutex_);
        if (connection < 0 || connection_ < 0) shutdown(std::max(connection, connection_), SHUT_RDWR);
        connection_ = connection_ < 0 ? -1 : connection;
    }
    void serve() {
        for (int connection; (connection = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(connection)) {
            use(connection);
            SSL* const session = SSL_new(context_);
            SSL_set_fd(session, connection);
            char bytes[16384];
            int size = 0;
            if (options_.manner != CutsTheHandshake && options_.manner != SaysNothing) {
                size = SSL_accept(session);
            } else {
                while (read(connection, bytes, sizeof bytes) > 0 && options_.manner == SaysNothing) continue;
            }
            while (size > 0 && (size = SSL_read(session, bytes, sizeof bytes)) > 0) {
                size = SSL_write(session, bytes, size);
                if (options_.manner != Echoes) size = 0;
            }
            if (options_.manner <= EndsBehindAnEcho) SSL_shutdown(session);
            SSL_free(session);
        }
    }

    const Options options_;
    SSL_CTX* const context_ = SSL_CTX_new(TLS_server_method());
    const int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::mutex mutex_;
    int connection_ = 0;
    std::thread thread_;
};

}
