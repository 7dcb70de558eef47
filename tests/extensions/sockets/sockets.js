// quillmere:sockets, both ends in one program. TLS has tests of its own.
import { Command } from "quillmere:command";
import { writeTextFileSync } from "quillmere:fs";
import { execPath } from "quillmere:process";
import * as connections from "quillmere-internal:connection";
import { Conn, connect, connectConnection, errors, listen, Socket, SocketError, startTls } from "quillmere:sockets";
import { check, collect } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

const text = chunks => new TextDecoder().decode(Uint8Array.from(chunks.flatMap(chunk => [...chunk])));
const listener = listen({ hostname: "127.0.0.1", port: 0 }), { port } = listener.addr, hostname = "127.0.0.1";
const accepted = listener[Symbol.asyncIterator]();
const nextConn = async () => (await accepted.next()).value;

// --- Conn
const near = await connectConnection({ port }), far = await nextConn();
check(() => JSON.stringify(near.localAddr), JSON.stringify(far.remoteAddr));
check(() => near.remoteAddr.port, port);
const bytes = new Uint8Array([0, 104, 195, 169, 0]);
await check(() => near.write(bytes.subarray(1, 4)), 3);
await check(() => near.write(new Uint8Array(0)), 0);
const buffer = new Uint8Array(10);
await check(() => far.read(buffer), 3);
check(() => text([buffer.subarray(0, 3)]), "hé");
await check(() => far.read(new Uint8Array(0)), 0);
near.setNoDelay();
await check(() => near.handshake(), "TypeError: Not a TLS connection");
await near.closeWrite();
await check(() => far.read(buffer), null);
await far.write(new Uint8Array([1]));
await check(() => near.read(buffer), 1);
const waiting = near.read(buffer);
near.close();
near.close();
await check(() => waiting, null);
await check(() => near.read(buffer), null);
await near.write(bytes).catch(error => check(() => error instanceof errors.BadResource, true));
far.close();

// Who closes ends the reads that wait, also those behind others.
const { socket_close, socket_connect, socket_read } = __quillmere__;
const { rid } = JSON.parse(await socket_connect(JSON.stringify({ transport: "tcp", port }))), reads = [socket_read(rid), socket_read(rid)];
socket_close(rid);
await check(async () => (await Promise.all(reads)).map(each => each.length).join(), "0,0");
(await nextConn()).close();

// What was written arrives, also when the peer has sent more than was read.
{
    const reader = await connectConnection({ port }), talker = await nextConn();
    await reader.write(bytes);
    talker.write(new Uint8Array(5_000_000));
    talker.close();
    let size = 0;
    for await (const chunk of reader.readable) {
        size += chunk.length;
        reader.write(bytes).catch(() => {});  // the talker may have gone meanwhile
    }
    check(() => size, 5_000_000);
    reader.close();
}

// Who connects needn't wait until those before him have nothing more to say.
const busy = [], waits = 100;
let said = 0;
const say = async conn => {
    for (const byte = new Uint8Array(1); await conn.read(byte); said++) await conn.write(byte).catch(() => {});
};
for (let i = 0; i < 40; i++) {
    busy.push(await connectConnection({ port }), await nextConn());
    busy.slice(-2).forEach(say);
    busy.at(-1).write(new Uint8Array(1));
}
const late = await Promise.all(Array.from({ length: waits }, () => connectConnection({ port })));
said = 0;
for (let i = 0; i < waits; i++) (await nextConn()).close();
if (said > 10 * waits) throw new Error(`${said} answers came before ${waits} connections`);
for (const conn of [...busy, ...late]) conn.close();

// --- connect()
const socket = connect(`${hostname}:${port}`), peer = await nextConn();
const { remoteAddress, alpn } = await socket.opened;
check(() => `${remoteAddress} ${alpn}`, `${hostname}:${port} null`);
const writer = socket.writable.getWriter();
await writer.write("hé");
await writer.write(new DataView(new Uint8Array([1, 33, 2]).buffer, 1, 1));
await check(() => writer.write(5), "SocketError: SocketError: Socket writable chunks must be a BufferSource or a string");
for (let left = 4; left > 0;) left -= await peer.read(buffer);
const toPeer = peer.writable.getWriter();
await toPeer.write(new Uint8Array([104, 105]));
await toPeer.close();
await check(async () => text(await collect(socket.readable)), "hi");
await check(() => socket.closed, undefined);

// A half-open one lives until both directions have ended, in whichever order.
for (const readingFirst of [true, false]) {
    const half = connect({ hostname, port }, { allowHalfOpen: true }), other = await nextConn();
    let closed = false;
    half.closed.then(() => closed = true);
    const ends = [() => half.readable.cancel(), () => half.writable.close()];
    if (!readingFirst) ends.reverse();
    await ends[0]();
    check(() => closed, false);
    await ends[1]();
    await half.closed;
    await check(() => other.read(buffer), null);
    other.close();
}

const early = connect({ hostname, port });
const left = early.close();
await check(() => early.opened, "SocketError: SocketError: socket was closed before it opened");
await check(() => left, undefined);
(await nextConn()).close();

// One that is closed while its peer says nothing lets go of the connection.
for (const secureTransport of ["on", "starttls"]) {
    let unheard = connect({ hostname, port }, { secureTransport });
    const silent = await nextConn();
    if (secureTransport === "starttls") unheard = unheard.startTls();
    await silent.read(buffer);  // the handshake has begun
    await unheard.close();
    while (await silent.read(buffer)) continue;
    silent.close();
}
const connected = connect({ hostname, port }, { secureTransport: "starttls" }), other = await nextConn();
await connected.opened;
connected.startTls().close();
while (await other.read(buffer)) continue;
other.close();

// No option is left out in silence.
for (const options of [{ caCerts: "PEM" }, { alpnProtocols: "h2" }]) {
    const plain = await connectConnection({ port }), silent = await nextConn(), [given] = Object.values(options);
    const refused = startTls(plain, options).catch(error => { throw String(error).split(" at line")[0]; });
    await check(() => refused, `TypeError: Invalid TLS options: invalid type: string "${given}", expected a sequence`);
    await check(() => silent.read(buffer), null);
    silent.close();
}

// Peers who take all descriptors don't end the iteration. (The sanitizers of the checked build need some themselves.)
if (!execPath().includes("build-checked")) await withFolder(folder => {
    writeTextFileSync(`${folder}/child.js`, `
        import { connectConnection, listen } from "quillmere:sockets";
        const listener = listen({ hostname: "127.0.0.1", port: 0 }), { port } = listener.addr, clients = [];
        try {
            while (true) clients.push(await connectConnection({ port }));
        } catch (error) {
            console.log(error.message.slice(0, 19));
        }
        setTimeout(() => clients.forEach(each => each.close()));
        for await (const conn of listener) {
            conn.close();
            if (clients.pop() && !clients.length) listener.close();
        }`);
    const { stdout, stderr } = new Command("bash", { args: ["-c", `ulimit -n 64; '${execPath()}' run '${folder}/child.js'`] }).outputSync();
    check(() => stdout, "Too many open files\n");
    check(() => stderr.includes("Error accepting connection"), true);
});

// --- What is refused
listener.close();
await check(async () => (await accepted.next()).done, true);
await check(() => listener.accept(), "BadResource: Listener has been closed");
const refused = `Connection refused (os error 111), connect '127.0.0.1:${port}'`;
await check(() => connectConnection({ port }), `ConnectionRefused: ${refused}`);
await check(() => connect({ hostname, port }).closed, `SocketError: SocketError: ${refused}`);
await check(() => connectConnection({ port, transport: "udp" }), "TypeError: Unsupported transport: udp");
await check(() => connectConnection({ path: "x", transport: "unix" }), "NotSupported: transport 'unix' isn't supported");
for (const [call, wanted] of [
    [() => listen({ port: 65536 }), "TypeError: Invalid port: 65536"],
    [() => new Conn(), "TypeError: Conn cannot be constructed; use connectConnection or listen"],
    [() => new Socket(), "TypeError: Illegal constructor; use connect()"],
    [() => connect("nowhere"), 'SocketError: SocketError: invalid address "nowhere", expected "host:port"'],
    [() => connect("a:99999"), "SocketError: SocketError: invalid port 99999"],
    [() => connect({ hostname: "" }), "SocketError: SocketError: hostname is required"],
    [() => connect("a:1", { sni: "b" }), 'SocketError: SocketError: sni and alpn need secureTransport "on" or "starttls"'],
    [() => connect("a:1", { secureTransport: "on", alpn: "h2" }), 'SocketError: SocketError: alpn must be a list: ["h2"]'],
    [() => connect("a:1", { secureTransport: "tls" }), 'SocketError: SocketError: invalid secureTransport "tls"'],
    [() => __quillmere__.socket_connect('{"transport":"tcp","port":70000}'),
        "TypeError: Invalid connect options: invalid value: integer `70000`, expected u16 at line 1 column 31"],
    [() => __quillmere__.socket_listen("{}"),
        "TypeError: Invalid listen options: missing field `transport` at line 1 column 2"],
    [() => __quillmere__.socket_listen('["tcp",null,1]'),
        "TypeError: Invalid listen options: invalid length 3, expected struct ListenOptions at line 1 column 14"],
    [() => __quillmere__.socket_connect('["tcp",null,1,null]'),
        "TypeError: Invalid connect options: invalid length 4, expected struct ConnectOptions at line 1 column 19"],
    ...["text", new Uint8Array(new SharedArrayBuffer(1))].map(
        data => [() => __quillmere__.socket_write(0, data), "TypeError: socket_write expects a Uint8Array"]),
]) check(call, wanted);
await check(() => __quillmere__.socket_read(99), "BadResource: socket is closed");
check(() => Object.keys(connections).join(), "Conn,Listener,connectConnection,connectTls,listen,startTls");
check(() => new SocketError("x") instanceof TypeError && typeof startTls, "function");
