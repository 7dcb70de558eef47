#include "io/tls.h"

#include <openssl/ssl.h>
#include <openssl/x509_vfy.h>

#include <fstream>

#include "io/certificates.h"
#include "io/stream.h"
#include "tests/io/waiting_test.h"
#include "tests/tls_peer.h"

using namespace quillmere;

TEST(Tls, offers_its_suites_in_order) {
    const STACK_OF(SSL_CIPHER)* suites = SSL_CTX_get_ciphers(tls_client_context());
    ASSERT_EQ(sk_SSL_CIPHER_num(suites), 9);
    constexpr unsigned ids[] = {0x1302, 0x1301, 0x1303, 0xC02C, 0xC02B, 0xCCA9, 0xC030, 0xC02F, 0xCCA8};
    for (int i = 0; i < 9; ++i) EXPECT_EQ(SSL_CIPHER_get_protocol_id(sk_SSL_CIPHER_value(suites, i)), ids[i]);
}

TEST(Certificates, FindsEachBuiltInAuthority) {
    std::ifstream file("/etc/ssl/certs/ca-certificates.crt");
    const auto all = read_certificates(std::string(std::istreambuf_iterator(file), {})).value();
    EXPECT_GT(all.size(), 100);
    for (const std::string& each : all) {
        const auto store = make_certificate_store({}).value();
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
        const auto found = read_certificates(text);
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
        EXPECT_TRUE(is_server_name(name)) << name;
    for (const char* name : {"", "a b", "[::1]", "-a.com", "a..b", "a/b"}) EXPECT_FALSE(is_server_name(name)) << name;
}

class TlsStreamTest : public WaitingTest {
protected:
    /// What comes of a connection to a server: "ok" or the error.
    std::string connect(const TlsPeer& peer, TlsOptions options) {
        stream = std::make_shared<Stream>(*channel);
        EXPECT_TRUE(wait_for(stream->connect("127.0.0.1", peer.port)));
        const Io<> encrypted = wait_for(stream->start_tls(std::move(options)));
        return encrypted ? "ok" : std::string(kind_name(encrypted.error().code)) + ": " + encrypted.error().text;
    }
    std::string echo(const std::string& text) {
        EXPECT_TRUE(wait_for(stream->write(text)));
        std::string all;
        while (all.size() < text.size()) {
            const Io<std::string> part = wait_for(stream->read(100'000));
            if (!part || part->empty()) return part ? "end" : part.error().text;
            all += *part;
        }
        return all;
    }

    std::shared_ptr<Stream> stream;
    const std::vector<std::string> authorities{TlsPeer::authority_certificate()};
};

TEST_F(TlsStreamTest, TellsWhyAServerIsNotTrusted) {
    const std::string failed = "InvalidData: TLS handshake failed: ";
    const struct {
        TlsPeer::Options server;
        std::string name, expected;
    } cases[] = {
        {{}, "localhost", "ok"},
        {{}, "localhost.", "ok"},
        {{}, "127.0.0.1", "ok"},
        {{.version = TLS1_2_VERSION}, "localhost", "ok"},
        {{}, "example.com", failed + "hostname mismatch"},
        {{}, "127.0.0.2", failed + "IP address mismatch"},
        {{}, ".", "InvalidData: invalid TLS server name '.'"},
        {{.names = "email:a@b.test"}, "Test server", failed + "hostname mismatch"},  // only its common name
        {{.valid_for = -3600}, "localhost", failed + "certificate has expired"},
        {{.self_signed = true}, "localhost", failed + "self-signed certificate"},
        {{.manner = TlsPeer::CutsTheHandshake}, "localhost", "UnexpectedEof: TLS handshake failed: tls handshake eof"},
    };
    for (const auto& [server, name, expected] : cases) {
        const TlsPeer peer(server);
        EXPECT_EQ(connect(peer, {name, {}, authorities}), expected) << name;
    }
    const TlsPeer peer({});
    EXPECT_EQ(connect(peer, {"localhost", {}, {}}), failed + "unable to get local issuer certificate");
    EXPECT_EQ(connect(peer, {"localhost", {}, {"-----BEGIN X"}}),
              "InvalidData: invalid CA certificate: illegal section start: \"-----BEGIN X\"");
    EXPECT_EQ(connect(peer, {"localhost", {""}, {}}), "InvalidData: invalid ALPN protocol name");
    EXPECT_FALSE(wait_for(stream->write("secret")));
}

TEST_F(TlsStreamTest, AgreesOnAProtocol) {
    const TlsPeer peer({.alpn = "second"}), other({});
    EXPECT_EQ(connect(peer, {"localhost", {"first", "second"}, authorities}), "ok");
    EXPECT_EQ(stream->alpn(), "second");
    EXPECT_EQ(stream->certificate().substr(0, 1), "\x30");
    EXPECT_EQ(connect(other, {"localhost", {"first"}, authorities}), "ok");
    EXPECT_EQ(stream->alpn(), "");
}

TEST_F(TlsStreamTest, CarriesBytesBothWaysAtOnce) {
    const TlsPeer peer({});
    EXPECT_EQ(connect(peer, {"localhost", {}, authorities}), "ok");
    EXPECT_EQ(echo("hello"), "hello");
    EXPECT_TRUE(stream->is_quiet());  // whatever the server has sent for later connections
    const std::string text(5'000'000, 'x');
    Io<> written;
    start(stream->write(text), written);
    std::size_t received = 0;
    while (received < text.size()) received += wait_for(stream->read(100'000)).value().size();
    EXPECT_EQ(received, text.size());
    EXPECT_TRUE(wait_for(stream->close_write()));
    EXPECT_TRUE(wait_for(stream->close_write()));
    EXPECT_EQ(wait_for(stream->write("more")).error().code, EPIPE);
    EXPECT_EQ(wait_for(stream->read(10)).value(), "");
    EXPECT_EQ(wait_for(stream->read(10)).value(), "");
}

TEST_F(TlsStreamTest, NoticesThatTheConnectionIsCut) {
    const TlsPeer peer({.manner = TlsPeer::CutsTheConnection});
    EXPECT_EQ(connect(peer, {"localhost", {}, authorities}), "ok");
    EXPECT_EQ(echo("hello"), "hello");
    for (int i = 0; i < 2; ++i) {
        const Io<std::string> read = wait_for(stream->read(10));
        EXPECT_EQ(read.error().code, io_code::unexpected_eof);
        EXPECT_EQ(read.error().text, "peer closed connection without sending TLS close_notify");
    }
}

TEST_F(TlsStreamTest, KeepsFailingBehindAnAlert) {
    const TlsPeer peer({.manner = TlsPeer::WantsACertificate});
    EXPECT_EQ(connect(peer, {"localhost", {}, authorities}), "ok");
    const IoError failure = wait_for(stream->read(10)).error();
    EXPECT_EQ(failure.code, io_code::invalid_data) << failure.text;
    EXPECT_EQ(wait_for(stream->write("hello")).error().text, failure.text);
    EXPECT_EQ(wait_for(stream->read(10)).error().text, failure.text);
}

TEST_F(TlsStreamTest, FailsToWriteToAPeerThatHasGone) {
    auto peer = std::make_unique<TlsPeer>(TlsPeer::Options{.manner = TlsPeer::EndsBehindAnEcho});
    EXPECT_EQ(connect(*peer, {"localhost", {}, authorities}), "ok");
    EXPECT_EQ(echo("hello"), "hello");
    EXPECT_EQ(wait_for(stream->read(10)).value(), "");
    peer.reset();  // its connection is closed now; before, it could take all of this
    Io<> written;
    for (int i = 0; i < 1000 && written; ++i) written = wait_for(stream->write("more"));
    EXPECT_FALSE(written);
}

TEST_F(TlsStreamTest, EndsAHandshakeThatNobodyAnswers) {
    const TlsPeer peer({.manner = TlsPeer::SaysNothing});
    stream = std::make_shared<Stream>(*channel);
    EXPECT_TRUE(wait_for(stream->connect("localhost", peer.port)));
    Io<> encrypted;
    start(stream->start_tls({"localhost", {}, {}}), encrypted);
    stream->close();
    run_all();
    EXPECT_EQ(encrypted.error().code, ECANCELED);
    stream.reset();
}
