#include "io/tls.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <openssl/x509_vfy.h>

#include <fstream>

#include "io/certificates.h"

TEST(Tls, offers_its_suites_in_order) {
    const STACK_OF(SSL_CIPHER)* suites = SSL_CTX_get_ciphers(quillmere::tls_client_context());
    ASSERT_EQ(sk_SSL_CIPHER_num(suites), 9);
    constexpr unsigned ids[] = {0x1302, 0x1301, 0x1303, 0xC02C, 0xC02B, 0xCCA9, 0xC030, 0xC02F, 0xCCA8};
    for (int i = 0; i < 9; ++i) EXPECT_EQ(SSL_CIPHER_get_protocol_id(sk_SSL_CIPHER_value(suites, i)), ids[i]);
}

TEST(Certificates, FindsEachBuiltInAuthority) {
    std::ifstream file("/etc/ssl/certs/ca-certificates.crt");
    const auto all = quillmere::read_certificates(std::string(std::istreambuf_iterator(file), {})).value();
    EXPECT_GT(all.size(), 100);
    for (const std::string& each : all) {
        const auto store = quillmere::make_certificate_store({}).value();
        auto bytes = reinterpret_cast<const unsigned char*>(each.data());
        X509* const certificate = d2i_X509(nullptr, &bytes, static_cast<long>(each.size()));
        X509_STORE_CTX* const check = X509_STORE_CTX_new();
        X509_STORE_CTX_init(check, store.get(), nullptr, nullptr);
        STACK_OF(X509)* const found = X509_STORE_CTX_get1_certs(check, X509_get_subject_name(certificate));
        bool same = false;
        for (int i = 0; i < sk_X509_num(found); ++i) same |= X509_cmp(sk_X509_value(found, i), certificate) == 0;
        EXPECT_TRUE(same) << X509_NAME_oneline(X509_get_subject_name(certificate), nullptr, 0);
        sk_X509_pop_free(found, X509_free);
        X509_STORE_CTX_free(check);
        X509_free(certificate);
    }
}

TEST(Certificates, ReadsPem) {
    const auto read = [](std::string_view text) -> std::string {
        const auto found = quillmere::read_certificates(text);
        if (!found) return found.error().text;
        std::string all;
        for (const std::string& each : *found) all += each + ";";
        return all;
    };
    EXPECT_EQ(read("text\n-----BEGIN CERTIFICATE-----\nYW\nJj\n-----END CERTIFICATE-----\n"
                   "-----BEGIN PRIVATE KEY-----\n?\n-----END PRIVATE KEY-----\n"
                   "-----BEGIN CERTIFICATE----- \r\nZGVm\r\n-----END CERTIFICATE-----"),
              "abc;def;");
    EXPECT_EQ(read("anything"), "");
    EXPECT_EQ(read("-----BEGIN CERTIFICATE-----\nYWJj\n"), "section end \"-----END CERTIFICATE-----\" missing");
    EXPECT_EQ(read("-----BEGIN CERTIFICATE\n"), "illegal section start: \"-----BEGIN CERTIFICATE\"");
    EXPECT_EQ(read("-----BEGIN CERTIFICATE-----\n?\n-----END CERTIFICATE-----\n"), "invalid base64");
}

TEST(Tls, KnowsNamesOfServers) {
    for (const char* name : {"example.com", "a_b.example.", "localhost", "127.0.0.1", "::1"})
        EXPECT_TRUE(quillmere::is_server_name(name)) << name;
    for (const char* name : {"", "a b", "[::1]", "-a.com", "a..b", "a/b"})
        EXPECT_FALSE(quillmere::is_server_name(name)) << name;
}
