import { check } from "../fixtures/check.js";

const {
    tcp_connect, tcp_connect_async, tcp_listen, tcp_accept, tcp_accept_async, tcp_listener_close, tcp_close,
    tcp_read, tcp_read_async, tcp_read_async_hex, tcp_read_async_bytes,
    tcp_write, tcp_write_async, tcp_write_async_hex, tcp_write_async_bytes, tcp_set_nodelay, tcp_set_keepalive,
} = __quillmere__;

const listener = JSON.parse(tcp_listen("127.0.0.1", "0"));
const [, port] = listener.localAddr.split(":");
/// The ids of both ends of a connection.
const connect = async () => {
    const accepted = tcp_accept_async(listener.resourceId);
    const near = JSON.parse(await tcp_connect_async("127.0.0.1", `+${port}`));
    const far = JSON.parse(await accepted);
    check(() => [near.success, near.localAddr, near.remoteAddr], [true, far.remoteAddr, far.localAddr]);
    return [near.resourceId, far.resourceId];
};

check(() => listener.resourceId, 0);
const [near, far] = await connect();
check(() => [near, far].sort(), [0, 1]);

// --- What is written is read, in each form

await check(() => tcp_write_async(near, "é"), `{"success":true,"bytesWritten":2}`);
await check(() => tcp_read_async(far, 100000), "é");
await check(() => tcp_write_async_hex(near, "0AfF"), `{"success":true,"bytesWritten":2}`);
await check(() => tcp_read_async_hex(far, "5"), "0aff");
const bytes = new Uint8Array([1, 2, 3, 4]).subarray(1, 3);
const written = tcp_write_async_bytes(near, bytes);
bytes.fill(9);
await check(() => written, `{"success":true,"bytesWritten":2}`);
await check(() => tcp_read_async(far, 0), "");  // waits, and takes nothing
await check(() => tcp_read_async_bytes(far, 0).then(Array.from), [2]);
await check(() => tcp_read_async_bytes(far, 9).then(Array.from), [3]);
await check(() => tcp_write_async(near, "é"), `{"success":true,"bytesWritten":2}`);
await check(async () => await tcp_read_async(far, 1) + await tcp_read_async(far, 1), "\ufffd\ufffd");
await check(() => tcp_write_async_hex(near, ""), `{"success":true,"bytesWritten":0}`);

// --- Options

check(() => tcp_set_nodelay(near, "true"), `{"success":true,"resourceId":${near},"nodelay":true}`);
check(() => tcp_set_keepalive(near, "false"), `{"success":true,"resourceId":${near},"keepalive":false}`);
const large = tcp_write_async_bytes(near, new Uint8Array(20_000_000));
check(() => tcp_set_nodelay(near, "true"), "Error: Could not set nodelay on the TCP stream");

// --- Closing: what waits goes on, and the peer sees the end behind it

const lastRead = tcp_read_async(near, 9);
check(() => tcp_close(near), `{"success":true,"resourceId":${near}}`);
check(() => tcp_close(near), "Error: Resource not found");
let received = 0;
for (let part; (part = await tcp_read_async_bytes(far, 65536)).length; ) received += part.length;
check(() => received, 20_000_000);
await check(() => large, `{"success":true,"bytesWritten":20000000}`);
await tcp_write_async(far, "bye");
await check(() => lastRead, "bye");
for (const read of [tcp_read_async, tcp_read_async_hex]) await check(() => read(far, 5), "");
check(() => tcp_close(far), `{"success":true,"resourceId":${far}}`);
await check(() => connect().then(ids => Math.min(...ids)), 2);

// --- What can't be done, at once or by the promise

const portOf = ({ localAddr }) => localAddr.slice(localAddr.lastIndexOf(":") + 1);
/// A port that refuses connections, and that nobody else can have: the client's end of one keeps it.
const refusingPort = async host => {
    const listener = JSON.parse(tcp_listen(host, 0));
    return listener.success && portOf(JSON.parse(await tcp_connect_async(host, portOf(listener))));
};
const refusing = await refusingPort("127.0.0.1"), refusingSix = await refusingPort("::1");
const late = "Error: Use async version for TCP operations", badId = "Error: Invalid resource ID", badPort = "Error: Invalid port number";
const noStream = "Error: TCP stream resource not found", noSeventh = "Error: TCP stream resource 7 not found";
const isPromise = value => value instanceof Promise;
for (const [run, expected] of [
    [() => tcp_connect("127.0.0.1", "80"), late],
    [() => tcp_connect("127.0.0.1"), badPort],
    [() => [tcp_accept(), tcp_read(), tcp_write()], [late, late, late]],
    [() => ["70000", -1, "abc", "", "+", "80 "].map(port => tcp_connect_async("127.0.0.1", port) === badPort), Array(6).fill(true)],
    [() => tcp_listen("127.0.0.1", 70000), badPort],
    [() => JSON.parse(tcp_listen("localhost", 80)).error, "Invalid address: Invalid address format: localhost:80"],
    [() => JSON.parse(tcp_listen('"', 80)).error, 'Invalid address: Invalid address format: ":80'],
    [() => JSON.parse(tcp_listen("127.0.0.1", port)).error, `Address in use: Address already in use: 127.0.0.1:${port}`],
    [() => JSON.parse(tcp_listen("192.0.2.1", 80)).error, "Address not available: Address not available: 192.0.2.1:80"],
    [() => tcp_accept_async("abc"), badId],
    [() => isPromise(tcp_accept_async(7).catch(() => 0)), true],
    [() => tcp_accept_async(7), "TCP listener resource not found"],
    [() => tcp_listener_close(7), "Error: Resource not found"],
    [() => tcp_read_async("abc", "abc"), badId],
    [() => tcp_read_async(7), "Error: Invalid buffer size"],
    [() => tcp_read_async(7, 5), noSeventh],
    [() => tcp_read_async_bytes("abc", 5), noStream],
    [() => tcp_read_async_bytes(2, "abc"), noStream],
    [() => tcp_write_async(7, ""), noSeventh],
    [() => tcp_write_async_hex(7, "abc"), "Error: Invalid hex string length"],
    [() => tcp_write_async_hex(7, "0x1F"), "Error: Invalid hex character"],
    [() => tcp_write_async_bytes("abc"), badId],
    [() => tcp_write_async_bytes(7, new Int8Array(1)), "TypeError: tcp_write_async_bytes expects a Uint8Array"],
    [() => tcp_write_async_bytes(7, new Uint8Array(new SharedArrayBuffer(1))), "TypeError: tcp_write_async_bytes expects a Uint8Array"],
    [() => tcp_set_nodelay(7, "TRUE"), "Error: Invalid nodelay value (use 'true' or 'false')"],
    [() => tcp_set_nodelay(7, "true"), noStream],
    [() => tcp_set_keepalive(7, 1), "Error: Invalid keepalive value (use 'true' or 'false')"],
    [() => tcp_connect_async("127.0.0.1", refusing), `Error: Connection refused: Connection refused to 127.0.0.1:${refusing}`],
    [() => tcp_connect_async("a..b", 1).catch(error => error.split(": ").slice(0, 3)), ["Error", "DNS resolution failed", "Failed to resolve 'a..b'"]],
]) await check(run, expected);
for (const host of refusingSix ? ["::1", "[::1]"] : [])
    await check(() => tcp_connect_async(host, refusingSix).catch(error => error.endsWith(` to ${host}:${refusingSix}`)), true);

// --- Listeners

const accepts = [tcp_accept_async(0), tcp_accept_async(0)];
check(() => tcp_listener_close(0), `{"success":true,"resourceId":0}`);
for (const accept of accepts) await check(() => accept, "Listener closed");
check(() => tcp_listener_close("0"), "Error: Resource not found");
const shared = [0, 1].map(() => JSON.parse(tcp_listen("127.0.0.1", port, "true")));
check(() => shared.map(each => each.localAddr), Array(2).fill(`127.0.0.1:${port}`));
