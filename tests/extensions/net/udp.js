import { check } from "../fixtures/check.js";

const {
    udp_bind, udp_close, udp_send, udp_receive, udp_send_async, udp_set_broadcast, udp_set_multicast_loop, udp_set_multicast_ttl,
    udp_join_multicast_v4, udp_join_multicast_v6, udp_leave_multicast_v4, udp_leave_multicast_v6,
} = __quillmere__;
const receive = async (id, size) => JSON.parse(await udp_receive_async(id, size));
const late = "Error: Use async version for UDP operations", badId = "Error: Invalid resource ID";
const notFound = "UDP socket resource not found", noSocket = `Error: ${notFound}`, failure = error => JSON.stringify({ success: false, error });

const [near, far] = [0, 1].map(() => JSON.parse(udp_bind("127.0.0.1", "+0")));
const nearPort = near.localAddr.split(":")[1];
check(() => [near.resourceId, far.resourceId], [0, 1]);

// --- Packets come whole, or cut to the size that is asked for; an empty one is one

const waiting = [receive(1, 100000), receive(1, 2)];
for (const text of ['"é"', "abc", "", "\ud800"]) await udp_send_async(0, text, far.localAddr);
const packet = (bufferSize, data) => ({ success: true, resourceId: 1, bufferSize, data, from: near.localAddr });
await check(() => Promise.all(waiting), [packet(65536, '"é"'), packet(2, "ab")]);
await check(() => receive(1, 9), packet(9, ""));
await check(() => receive(1, 2), packet(2, "\ufffd"));
await check(() => udp_send_async(0, "é", far.localAddr), `{"success":true,"resourceId":0,"bytesSent":2,"target":"${far.localAddr}"}`);
await check(() => receive(1, 1), packet(1, "\ufffd"));
await check(() => udp_send_async(0, "a".repeat(70000), far.localAddr), failure("I/O error: I/O error: Message too long (os error 90)"));
await check(() => udp_send_async(0, "a", "[::1]:9"), failure("I/O error: I/O error: Address family not supported by protocol (os error 97)"));
for (const target of ["localhost:9", "127.0.0.1", "127.0.0.1:", "::1:9", ""])
    await check(() => udp_send_async(0, "a", target), failure(`Invalid address: Invalid address format: ${target}`));

// --- Groups, for real: the loopback interface has them

const joined = `{"success":true,"resourceId":1,"multicastAddr":"239.1.2.3","interface":"127.0.0.1"}`;
const group = JSON.parse(udp_bind("0.0.0.0", 0)), groupPort = group.localAddr.split(":")[1];
check(() => udp_join_multicast_v4(2, "239.1.2.3", "127.0.0.1"), joined.replace(":1,", ":2,"));
check(() => udp_set_multicast_ttl(0, "0"), `{"success":true,"resourceId":0,"multicastTtl":0}`);
await udp_send_async(0, "to all", `239.1.2.3:${groupPort}`);
await check(() => receive(2, 100).then(({ data, from }) => [data, from]), ["to all", near.localAddr]);
check(() => udp_set_multicast_loop(0, "false"), `{"success":true,"resourceId":0,"multicastLoop":false}`);
check(() => udp_leave_multicast_v4(2, "239.1.2.3", "127.0.0.1"), joined.replace(":1,", ":2,"));
check(() => udp_leave_multicast_v4(2, "239.1.2.3", "127.0.0.1"), failure("I/O error: Address not available"));
check(() => udp_set_broadcast(0, "true"), `{"success":true,"resourceId":0,"broadcast":true}`);

// --- What can't be done

const format = "Error: Invalid address: Invalid address format: ";
for (const [run, expected] of [
    [() => [udp_send(), udp_receive(Symbol())], [late, late]],
    [() => ["-1", "65536", "80a", "", "8080 "].map(port => udp_bind("127.0.0.1", port)), Array(5).fill("Error: Invalid port number")],
    [() => udp_bind("localhost", 80), failure("Invalid address: Invalid address format: localhost:80")],
    [() => udp_bind("127.0.0.1", nearPort), failure(`Address in use: Address already in use: ${near.localAddr}`)],
    [() => [udp_close("x"), udp_send_async(), udp_receive_async(-1)], [badId, badId, badId]],
    [() => udp_receive_async(0, "abc"), "Error: Invalid buffer size"],
    [() => udp_receive_async(9, 1), failure(notFound)],
    [() => udp_send_async(9, "", "127.0.0.1:9"), failure(notFound)],
    [() => udp_set_broadcast("x", "TRUE"), badId],
    [() => udp_set_broadcast(9, "TRUE"), "Error: Invalid broadcast value (use 'true' or 'false')"],
    [() => udp_set_multicast_loop(9, 1), "Error: Invalid multicast loop value (use 'true' or 'false')"],
    [() => udp_set_multicast_ttl(0, 256), "Error: Invalid TTL value (must be 0-255)"],
    [() => [udp_set_broadcast(9, "true"), udp_set_multicast_loop(9, "true"), udp_set_multicast_ttl(9, 255)], Array(3).fill(noSocket)],
    [() => udp_join_multicast_v4(0, "239.1.2", "x"), `${format}239.1.2`],
    [() => udp_join_multicast_v4(0, "10.0.0.1", "x"), `${format}Address 10.0.0.1 is not a multicast address`],
    [() => udp_join_multicast_v4(0, "224.0.0.1", "x"), `${format}x`],
    [() => udp_join_multicast_v4(0, "224.0.0.1", "::1"), `${format}Multicast address and interface address families do not match`],
    [() => udp_join_multicast_v4(0, "224.0.0.1", "192.0.2.1"), failure("I/O error: I/O error: No such device (os error 19)")],
    [() => udp_join_multicast_v4(9, "224.0.0.1", "0.0.0.0"), noSocket],
    [() => udp_join_multicast_v6(0, "224.0.0.1", "x"), "Error: Invalid IPv6 address"],
    [() => udp_join_multicast_v6(0, "fe80::1", "x"), "Error: Address is not a multicast address"],
    [() => udp_join_multicast_v6(0, "ff02::1", "x"), "Error: Invalid interface index"],
    [() => udp_join_multicast_v6(9, "ff02::1", "3"), noSocket],
]) await check(run, expected);

// --- Closing ends what waits

const last = udp_receive_async(1, 5);
check(() => udp_close(1), `{"success":true,"resourceId":1}`);
check(() => udp_close(1), "Error: Resource not found");
await check(() => last, failure(notFound));
check(() => JSON.parse(udp_bind("127.0.0.1", 0)).resourceId, 3);

// --- IPv6, where there is one

const six = JSON.parse(udp_bind("::1", 0));
if (six.success) {
    const id = six.resourceId;
    check(() => udp_join_multicast_v6(id, "ff02::abcd", "1"), `{"success":true,"resourceId":${id},"multicastAddr":"ff02::abcd","interface":1}`);
    check(() => JSON.parse(udp_leave_multicast_v6(id, "ff02::abcd", 1)).success, true);
    check(() => [udp_set_multicast_ttl(id, 3), udp_set_multicast_loop(id, "true")].map(json => JSON.parse(json).success), [true, true]);
    await udp_send_async(id, "six", six.localAddr);
    await check(() => receive(id, 9).then(({ data, from }) => [data, from]), ["six", six.localAddr]);
}
