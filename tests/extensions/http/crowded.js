// A server without free descriptors parts with the clients that keep it waiting longest. (The sanitizers of the checked
// build need some descriptors themselves.)
import { Command } from "quillmere:command";
import { existsSync, readTextFileSync, writeTextFileSync } from "quillmere:fs";
import { execPath } from "quillmere:process";
import { connectConnection } from "quillmere:sockets";
import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

const pause = milliseconds => new Promise(resolve => setTimeout(resolve, milliseconds));
const commandOf = (folder, descriptors, program) => {
    writeTextFileSync(`${folder}/program.js`, program);
    const run = `ulimit -n ${descriptors}; exec '${execPath()}' run program.js`;
    return new Command("bash", { args: ["-c", run], cwd: folder, stderr: "null" });
};
/// Calls `use` with a function that sends something to a new server.
const withServer = use => withFolder(async folder => {
    const server = commandOf(folder, 32, `
        import { readTextFileSync, renameSync, writeTextFileSync } from "quillmere:fs";
        import { serve } from "quillmere:http";
        const much = new Uint8Array(8_000_000);
        serve({
            port: 0,
            handler({ url }) {
                const port = readTextFileSync("port");  // clients leave room for files
                return new Response(url.endsWith("/much") ? much : url.endsWith("/silent") ? new ReadableStream() : port);
            },
            onListen({ port }) {
                writeTextFileSync("new", String(port));
                renameSync("new", "port");
            },
        });`).spawn();
    try {
        while (!existsSync(`${folder}/port`)) await pause(10);
        const port = +readTextFileSync(`${folder}/port`);
        await use(async request => {
            const connection = await connectConnection({ hostname: "127.0.0.1", port });
            await connection.write(new TextEncoder().encode(request));
            return connection;
        });
    } finally {
        server.kill();
    }
});
const crowdOf = (length, make) => Promise.all(Array.from({ length }, make));
const visit = async ask => {
    const visitor = await ask("GET / HTTP/1.1\r\n\r\n");
    return await visitor.read(new Uint8Array(100)) > 0;
};

// They run at once, since they mostly wait.
if (!execPath().includes("build-checked")) await Promise.all([
    ...[
        "GET / HTTP/1.1\r\n",  // no more of its head
        "POST / HTTP/1.1\r\nContent-Length: 9\r\n\r\nno more",
        "GET /much HTTP/1.1\r\n\r\n",  // takes no answer
    ].map(request => withServer(async ask => {
        await crowdOf(30, () => ask(request));
        await check(() => visit(ask), true, request);
    })),
    // An upload under way stays while others have yet to ask, though it has waited longest.
    withServer(async ask => {
        const upload = await ask("POST / HTTP/1.1\r\nContent-Length: 9\r\n\r\nsome ");
        for (const [size, milliseconds] of [[30, 5000], [5, 0]]) {  // until nobody's pause is short any more
            await crowdOf(size, () => ask("GET"));
            await check(() => visit(ask), true);  // it comes in behind the others
            await pause(milliseconds);
        }
        await upload.write(new TextEncoder().encode("more"));
        await check(async () => await upload.read(new Uint8Array(100)) > 0, true);
    }),
    // Those who ask again and again take turns with the others.
    withServer(async ask => {
        let visited = false;
        const regulars = crowdOf(30, async () => {
            const request = "GET / HTTP/1.1\r\n\r\n", regular = await ask(request), bytes = new Uint8Array(1000);
            while (!visited) {
                const size = await regular.read(bytes);
                if (!new TextDecoder().decode(bytes.subarray(0, size)).includes("keep-alive")) break;
                await pause(100);
                await regular.write(new TextEncoder().encode(request));
            }
            regular.close();
        });
        await pause(300);
        await check(() => visit(ask), true);
        visited = true;
        await regulars;
    }),
    // Nor do those hold a descriptor that have left while their answer was silent.
    withServer(ask => check(async () => {
        for (let i = 0; i < 30; i++) {
            const client = await ask("GET /silent HTTP/1.1\r\n\r\n");
            await client.read(new Uint8Array(1000));
            client.close();
        }
    }, undefined)),
    // A client without free descriptors parts with connections that it keeps for other servers.
    withFolder(async folder => {
        const { code } = await commandOf(folder, 64, `
            import { serve } from "quillmere:http";
            import { exit } from "quillmere:process";
            const handler = () => new Response("hi");
            const listen = () => new Promise(onListen => serve({ port: 0, handler, onListen }));
            for (const { port } of [await listen(), await listen()]) {
                await Promise.all(Array.from({ length: 20 }, () => fetch(\`http://127.0.0.1:\${port}\`)));
            }
            exit(0);`).output();
        check(() => code, 0);
    }),
]);
