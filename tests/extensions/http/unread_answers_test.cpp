#include <gtest/gtest.h>

#include "extensions/profile.h"
#include "runtime/runtime.h"

using namespace quillmere;

TEST(Server, PartsWithClientsWhoLetAnswersFillTheMemory) {
    const std::string program = R"(
        import { serve } from "quillmere:http";

        const ops = __quillmere__, much = new Uint8Array(20_000_000), clients = [];
        const listening = new Promise(onListen => serve({ port: 0, handler: () => new Response(much), onListen }));
        const { port } = await listening;
        for (let i = 0; i < 8; i++) {
            const id = String(JSON.parse(await ops.tcp_connect_async("127.0.0.1", String(port))).resourceId);
            await ops.tcp_write_async(id, "GET / HTTP/1.0\r\n\r\n");
            await ops.tcp_read_async(id, "1");  // it has begun
            clients.push(id);
        }
        const getsAll = async id => {
            let size = 0;
            for (let more; (more = await ops.tcp_read_async_bytes(id, "65536").catch(() => "")).length;) size += more.length;
            return size > much.length;
        };
        throw new Error([await getsAll(clients[0]), await getsAll(clients.at(-1))]))";
    const auto runtime = Runtime::create({.extensions = reference_profile()}).value();
    runtime->agent.heap.set_limit(100 << 20);
    auto result = runtime->run_file("program.js", program);
    if (result) result = runtime->run();
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().message, "Error: false,true");
}

TEST(Server, KeepsNothingOfWhatIdleClientsSentAndGot) {
    const std::string program = R"(
        import { serve, upgradeWebSocket } from "quillmere:http";

        const ops = __quillmere__, much = "x".repeat(500_000), clients = [];
        const handler = async request => {
            if (request.method === "POST") return new Response(await request.bytes());
            const { socket, response } = upgradeWebSocket(request);
            socket.onmessage = ({ data }) => socket.send(data.length);
            return response;
        };
        const { port } = await new Promise(onListen => serve({ port: 0, handler, onListen }));
        for (let i = 0; i < 100; i++) {
            const id = String(JSON.parse(await ops.tcp_connect_async("127.0.0.1", String(port))).resourceId);
            await ops.tcp_write_async(id, `POST / HTTP/1.1\r\nContent-Length: ${much.length}\r\n\r\n${much}`);
            for (let left = much.length, more; left > 0; left -= more.length) {
                if (!(more = await ops.tcp_read_async_bytes(id, "65536")).length) throw new Error("closed");
            }
            const socket = new WebSocket(`ws://127.0.0.1:${port}`);
            socket.onopen = () => socket.send(much);
            await new Promise((resolve, reject) => [socket.onmessage, socket.onclose] = [resolve, reject]);
            clients.push(id, socket);
        }
        throw new Error(clients.length))";
    const auto runtime = Runtime::create({.extensions = reference_profile()}).value();
    runtime->agent.heap.set_limit(40 << 20);
    auto result = runtime->run_file("program.js", program);
    if (result) result = runtime->run();
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().message, "Error: 200");
}
