// The streams of embedded sources, as one of them sees them.

#include <gtest/gtest.h>

#include "extensions/profile.h"
#include "io/descriptor.h"
#include "runtime/runtime.h"
#include "tests/tls_peer.h"

using namespace quillmere;

namespace {

constexpr ScriptSource modules[] = {{"quillmere:door", "export const native = import.meta.native;", "native"}, {}};

std::string run(const std::string& program) {
    std::vector<Extension> extensions(reference_profile().begin(), reference_profile().end());
    extensions.push_back({.name = "door", .modules = modules});
    const std::string helpers = R"js(
        const { streamOpen, streamConnect, streamStartTls, streamAccept, streamRead, streamWrite, streamClose } =
            native;
        const listener = JSON.parse(__quillmere__.tcp_listen("127.0.0.1", 0));
        const port = Number(listener.localAddr.split(":")[1]);
        const text = async bytes => String.fromCharCode(...await bytes);
        const bytes = text => Uint8Array.from(text, each => each.charCodeAt(0));
        const reason = promise => promise.then(() => "none", String);
        const check = (found, expected) => {
            if (String(found) !== expected) throw `${found} instead of ${expected}`;
        };)js";
    const auto runtime = Runtime::create({.extensions = extensions}).value();
    auto result = runtime->run_file("streams.mjs", helpers + program);
    if (result) result = runtime->run();
    return result ? "" : result.error().message;
}

TEST(Streams, CarryBytes) {
    EXPECT_EQ(run(R"js(
        const near = streamOpen(), accepted = streamAccept(listener.resourceId);
        check(await streamConnect(near, "localhost", port), "undefined");
        const far = await accepted;
        await streamWrite(near, bytes("hello"));
        check(await text(streamRead(far, 2)) + await text(streamRead(far, 100)), "hello");
        await streamWrite(far, bytes("answer"));
        check(await text(streamRead(near, 100)), "answer");
        streamClose(near);
        check((await streamRead(far, 100)).length, "0");
        )js"),
              "");
}

TEST(Streams, EndWhateverWaitsWhenClosed) {
    const Descriptor refusing(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(run("const refusing = " + std::to_string(take_port(refusing.number())) + R"js(;
        const canceled = "Operation canceled (os error 125)";
        const near = streamOpen(), connecting = streamOpen(), accepted = streamAccept(listener.resourceId);
        await streamConnect(near, "localhost", port);
        await accepted;
        const accepting = streamAccept(listener.resourceId);
        __quillmere__.tcp_listener_close(listener.resourceId);
        check(await accepting, "undefined");
        const ends = [
            streamRead(near, 10), streamWrite(near, new Uint8Array(5e7)), streamConnect(connecting, "localhost", port),
        ].map(reason);
        for (const id of [near, connecting, 77]) streamClose(id);
        for (const end of ends) check(await end, canceled);
        check(await reason(streamConnect(connecting, "localhost", port)), canceled);
        check(await reason(streamRead(near, 10)), "Transport endpoint is not connected (os error 107)");
        check(await reason(streamConnect(streamOpen(), "127.0.0.1", refusing)), "Connection refused (os error 111)");
        )js"),
              "");
}

TEST(Streams, Encrypt) {
    const TlsPeer peer({.alpn = "echo"});
    EXPECT_EQ(run("const server = " + std::to_string(peer.port) + ", authority = `" + TlsPeer::authority_certificate() +
                  R"js(`;
        const tls = { serverName: "localhost", alpn: ["other", "echo"], caCerts: [authority] };
        const first = streamOpen(), second = streamOpen();
        await streamConnect(first, "127.0.0.1", server, tls);
        await streamWrite(first, bytes("hello"));
        check(await text(streamRead(first, 100)), "hello");
        streamClose(first);
        await streamConnect(second, "127.0.0.1", server);
        await streamStartTls(second, tls);
        await streamWrite(second, bytes("again"));
        check(await text(streamRead(second, 100)), "again");
        streamClose(second);
        check(await reason(streamConnect(streamOpen(), "127.0.0.1", server, { ...tls, serverName: "other" })),
              "TLS handshake failed: hostname mismatch");
        )js"),
              "");
}

}
