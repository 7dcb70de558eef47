// A server without free descriptors parts with the clients that keep it waiting longest. (The sanitizers of the checked
// build need some descriptors themselves.)
import { Command } from "quillmere:command";
import { existsSync, readTextFileSync, writeTextFileSync } from "quillmere:fs";
import { execPath } from "quillmere:process";
import { connectConnection } from "quillmere:sockets";
import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

if (!execPath().includes("build-checked")) await withFolder(async folder => {
    writeTextFileSync(`${folder}/server.js`, `
        import { renameSync, writeTextFileSync } from "quillmere:fs";
        import { serve } from "quillmere:http";
        const much = new Uint8Array(8_000_000);
        serve({
            port: 0,
            handler: ({ url }) => new Response(url.endsWith("/much") ? much : url.endsWith("/silent") ? new ReadableStream() : "hi"),
            onListen({ port }) {
                writeTextFileSync("new", String(port));
                renameSync("new", "port");
            },
        });`);
    const run = `ulimit -n 32; exec '${execPath()}' run server.js`;
    const server = new Command("bash", { args: ["-c", run], cwd: folder, stderr: "null" }).spawn();
    try {
        while (!existsSync(`${folder}/port`)) await new Promise(resolve => setTimeout(resolve, 10));
        const port = +readTextFileSync(`${folder}/port`);
        const ask = async request => {
            const connection = await connectConnection({ hostname: "127.0.0.1", port });
            await connection.write(new TextEncoder().encode(request));
            return connection;
        };
        for (const requests of [
            ["GET / HTTP/1.1\r\n"],  // no more of its head
            ["POST / HTTP/1.1\r\nContent-Length: 9\r\n\r\nno more", "GET /much HTTP/1.1\r\n\r\n"],  // takes no answer
        ]) {
            const crowd = await Promise.all(Array.from({ length: 30 }, (_, i) => ask(requests[i % requests.length])));
            const visitor = await ask("GET / HTTP/1.1\r\n\r\n");
            await check(async () => await visitor.read(new Uint8Array(100)) > 0, true, requests);
            for (const each of [...crowd, visitor]) each.close();
        }
        // An upload under way stays while others have yet to ask, though it has waited longest.
        const upload = await ask("POST / HTTP/1.1\r\nContent-Length: 9\r\n\r\nsome "), crowd = [];
        for (const [size, pause] of [[15, 1000], [30, 4000], [5, 0]]) {
            crowd.push(...await Promise.all(Array.from({ length: size }, () => ask("GET"))), await ask("GET / HTTP/1.1\r\n\r\n"));
            await crowd.at(-1).read(new Uint8Array(100));  // it comes in behind the others
            await new Promise(resolve => setTimeout(resolve, pause));
        }
        await upload.write(new TextEncoder().encode("more"));
        await check(async () => await upload.read(new Uint8Array(100)) > 0, true);
        for (const each of [...crowd, upload]) each.close();
        // Those who ask again and again take turns with the others.
        let visited = false;
        const regulars = Array.from({ length: 30 }, async () => {
            const request = "GET / HTTP/1.1\r\n\r\n", regular = await ask(request), bytes = new Uint8Array(1000);
            while (!visited) {
                const size = await regular.read(bytes);
                if (!new TextDecoder().decode(bytes.subarray(0, size)).includes("keep-alive")) break;
                await new Promise(resolve => setTimeout(resolve, 100));
                await regular.write(new TextEncoder().encode(request));
            }
            regular.close();
        });
        await new Promise(resolve => setTimeout(resolve, 300));
        const visitor = await ask("GET / HTTP/1.1\r\n\r\n");
        await check(async () => await visitor.read(new Uint8Array(100)) > 0, true);
        visited = true;
        visitor.close();
        await Promise.all(regulars);
        // Nor do those hold a descriptor that have left while their answer was silent.
        await check(async () => {
            for (let i = 0; i < 30; i++) {
                const client = await ask("GET /silent HTTP/1.1\r\n\r\n");
                await client.read(new Uint8Array(1000));
                client.close();
            }
        }, undefined);
    } finally {
        server.kill();
    }

    // A client without free descriptors parts with connections that it keeps for other servers.
    writeTextFileSync(`${folder}/client.js`, `
        import { serve } from "quillmere:http";
        import { exit } from "quillmere:process";
        const handler = () => new Response("hi");
        const listen = () => new Promise(onListen => serve({ port: 0, handler, onListen }));
        for (const { port } of [await listen(), await listen()]) {
            await Promise.all(Array.from({ length: 20 }, () => fetch(\`http://127.0.0.1:\${port}\`)));
        }
        exit(0);`);
    const ask = `ulimit -n 64; exec '${execPath()}' run client.js`;
    const { code } = await new Command("bash", { args: ["-c", ask], cwd: folder, stderr: "null" }).output();
    check(() => code, 0);
});
