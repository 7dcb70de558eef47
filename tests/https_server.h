#pragma once

#include <netinet/in.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <string>
#include <thread>
#include <unordered_map>

#include "support/check.h"

namespace quillmere {

/// A server on this machine with a certificate of its own. It answers each path with a fixed response.
class HttpsServer {
public:
    struct Response {
        int status = 200;
        std::string body;
        std::size_t announced = 0;  // the length that the header gives, when it is not the body's
        std::string location = {};
    };

    explicit HttpsServer(const std::string& certificate_file);
    ~HttpsServer();

    std::string address() const { return "https://localhost:" + std::to_string(port_); }

    std::unordered_map<std::string, Response> responses;  // set only while nobody asks
    std::string requests;                                 // the first line and the user agent of each

private:
    void serve();
    void answer(int connection);

    struct Secrets;
    Secrets* secrets_;
    int socket_ = -1, port_ = 0;
    std::thread thread_;
};

struct HttpsServer::Secrets {
    EVP_PKEY* key = EVP_EC_gen("P-256");
    X509* certificate = X509_new();
    SSL_CTX* context = SSL_CTX_new(TLS_server_method());

    explicit Secrets(const std::string& file) {
        X509_set_version(certificate, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
        X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
        X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
        X509_NAME* name = X509_get_subject_name(certificate);
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("localhost"), -1,
                                   -1, 0);
        X509_set_issuer_name(certificate, name);
        X509_set_pubkey(certificate, key);
        X509_EXTENSION* names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost");
        X509_add_ext(certificate, names, -1);
        X509_EXTENSION_free(names);
        X509_sign(certificate, key, EVP_sha256());
        QUOR_CHECK(SSL_CTX_use_certificate(context, certificate) && SSL_CTX_use_PrivateKey(context, key));
        FILE* output = std::fopen(file.c_str(), "w");
        PEM_write_X509(output, certificate);
        std::fclose(output);
    }
    ~Secrets() { SSL_CTX_free(context), X509_free(certificate), EVP_PKEY_free(key); }
};

inline HttpsServer::HttpsServer(const std::string& certificate_file) : secrets_(new Secrets(certificate_file)) {
    std::signal(SIGPIPE, SIG_IGN);  // clients leave early
    socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    QUOR_CHECK(bind(socket_, reinterpret_cast<sockaddr*>(&address), size) == 0 && listen(socket_, 8) == 0);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] { serve(); });
}

inline HttpsServer::~HttpsServer() {
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
    close(socket_);
    delete secrets_;
}

inline void HttpsServer::serve() {
    for (int connection; (connection = accept(socket_, nullptr, nullptr)) >= 0;) {
        answer(connection);
        close(connection);
    }
}

inline void HttpsServer::answer(int connection) {
    SSL* stream = SSL_new(secrets_->context);
    SSL_set_fd(stream, connection);
    std::string request;
    char buffer[4096];
    if (SSL_accept(stream) == 1) {
        for (int count; !request.contains("\r\n\r\n") && (count = SSL_read(stream, buffer, sizeof buffer)) > 0;) {
            request.append(buffer, static_cast<std::size_t>(count));
        }
        const std::size_t agent = request.find("User-Agent: ");
        requests += request.substr(0, request.find(" HTTP")) + " " +
                    request.substr(agent + 12, request.find('\r', agent) - agent - 12) + "\n";
        const std::string path = request.substr(4, request.find(' ', 4) - 4);
        const auto found = responses.find(path);
        const Response response = found == responses.end() ? Response{.status = 404, .body = "none"} : found->second;
        std::string text = "HTTP/1.1 " + std::to_string(response.status) + " x\r\nConnection: close\r\n";
        if (!response.location.empty()) text += "Location: " + response.location + "\r\n";
        text += "Content-Length: " + std::to_string(response.announced ? response.announced : response.body.size()) +
                "\r\n\r\n" + response.body;
        SSL_write(stream, text.data(), static_cast<int>(text.size()));
        SSL_shutdown(stream);
    }
    SSL_free(stream);
}

}
