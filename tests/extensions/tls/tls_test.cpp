// The operations for encrypted connections, against servers of the test.

#include <gtest/gtest.h>

#include <fstream>

#include "extensions/profile.h"
#include "io/descriptor.h"
#include "runtime/runtime.h"
#include "tests/tls_peer.h"

using namespace quillmere;

namespace {

/// Runs a program; its error when there is one.
std::string run(const std::string& program) {
    const std::string helpers = R"js(
        const { internal_tls_connect: connect, internal_tls_read: read, internal_tls_write: write,
                internal_tls_write_hex: write_hex, internal_tls_close: close,
                internal_tls_get_peer_certificate: certificate } = __quillmere__;
        const check = async (run, expected) => {
            let found;
            try { found = await run(); } catch (error) { found = error; }
            if (String(found) !== expected) throw `${run} gives ${found}, not ${expected}`;
        };)js";
    const auto runtime = Runtime::create({.extensions = reference_profile()}).value();
    auto result = runtime->run_file("tls.mjs", helpers + program);
    if (result) result = runtime->run();
    return result ? "" : result.error().message;
}

class TlsOps : public testing::Test {
protected:
    static void SetUpTestSuite() {
        std::ofstream(file) << TlsPeer::authority_certificate();
        setenv("SSL_CERT_FILE", file.c_str(), true);
    }
    static void TearDownTestSuite() { unlink(file.c_str()); }

private:
    // Each process has an authority of its own.
    static inline const std::string file = testing::TempDir() + "quillmere-tls-" + std::to_string(getpid()) + ".pem";
};

TEST_F(TlsOps, ReadAndWrite) {
    const TlsPeer peer({});
    EXPECT_EQ(run("const port = " + std::to_string(peer.port) + R"js(;
        await check(() => connect("localhost", port), "0");
        await check(() => write("+0", "é"), "Success");
        await check(() => read("00", 0), "");
        await check(() => read(0, 2 ** 50), "c3a9");
        await check(() => write_hex(0, "0A0a"), "Success");
        await check(() => read(0, 1), "0a");
        await check(() => read(0, 1), "0a");
        await check(async () => (await certificate(0)).slice(0, 2), "30");

        // One after the other; what was begun ends although the connection is closed.
        const order = [], note = step => () => order.push(step);
        const steps = [write(0, "ab").then(note("write")), read(0, 100).then(note("read")), write(0, "x".repeat(100_000)).then(note("last"))];
        close(0);
        await check(() => read(0, 100), "Resource not found or invalid type");
        await Promise.all(steps);
        await check(() => order, "write,read,last");
        await check(() => connect("127.0.0.1", port), "1");
        )js"),
              "");
}

TEST_F(TlsOps, Refuse) {
    const TlsPeer peer({}), stranger({.self_signed = true}), cutter({.manner = TlsPeer::CutsTheConnection});
    const Descriptor refusing(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(run("const ports = [" + std::to_string(peer.port) + "," + std::to_string(stranger.port) + "," +
                  std::to_string(cutter.port) + "," + std::to_string(take_port(refusing.number())) + R"js(];
        for (const host of ["[::1]", "", "a b"]) await check(() => connect(host, 443), "Invalid DNS name");
        await check(() => connect("localhost", "x"), "TCP connect failed: invalid port value");
        await check(() => connect("localhost"), "TCP connect failed: invalid port value");
        await check(() => connect("127.0.0.1", ports[3]), "TCP connect failed: Connection refused (os error 111)");
        await check(() => connect("localhost", ports[1]), "TLS handshake failed: self-signed certificate");
        await check(() => connect("localhost", ports[2]), "0");
        await write(0, "x");
        await check(() => read(0, 5), "78");
        await check(() => read(0, 5), "TLS read error: peer closed connection without sending TLS close_notify");
        for (const id of ["4294967296", -1, "7.0", ""]) await check(() => close(id), "Error: Invalid RID");
        for (const size of [4096.5, -1, ""]) await check(() => read("x", size), "Error: Invalid length");
        await check(() => read("x", 5), "Error: Invalid RID");
        await check(() => write_hex("x", "zz"), "Error: Invalid RID");
        for (const digits of ["abc", "zz"]) await check(() => write_hex(7, digits), "Error: Invalid hex data");
        for (const run of [() => read(7, 5), () => write(7, ""), () => write_hex(7, ""), () => certificate(7)])
            await check(run, "Resource not found or invalid type");
        await check(() => close(7), "Success");
        )js"),
              "");
}

TEST_F(TlsOps, CheckTheNameThatASocketIsGiven) {
    const TlsPeer peer({});
    EXPECT_EQ(run("import { connect as open } from 'quillmere:sockets'; const port = " + std::to_string(peer.port) +
                  R"js(;
        const meet = async sni => {
            const socket = open({ hostname: "127.0.0.1", port }, { secureTransport: "on", sni });
            const { remoteAddress } = await socket.opened;
            await socket.close();
            return remoteAddress;
        };
        await check(() => meet("localhost"), `127.0.0.1:${port}`);
        await check(() => meet("example.com"), "SocketError: SocketError: TLS handshake failed: hostname mismatch");
        )js"),
              "");
}

}
