// A server that calculates for a while drops nobody who has answered its ping meanwhile.
import { serve, upgradeWebSocket } from "quillmere:http";
import { check } from "../fixtures/check.js";

const calculate = () => { for (const end = Date.now() + 1100; Date.now() < end;) ; };
const { promise: listening, resolve: onListen } = Promise.withResolvers();
serve({
    port: 0, onListen,
    handler(request) {
        const { socket, response } = upgradeWebSocket(request, { idleTimeout: 1 });
        socket.onopen = () => setTimeout(calculate, 1000);  // once it has asked
        socket.onmessage = () => socket.send("still there");
        return response;
    },
});
const socket = new WebSocket(`ws://127.0.0.1:${(await listening).port}`);
const { promise: answered, resolve } = Promise.withResolvers();
socket.onmessage = socket.onclose = ({ type }) => resolve(type);
socket.onopen = () => setTimeout(() => socket.send("?"), 2500);
await check(() => answered, "message");
socket.close();
__quillmere__.tcp_listener_close("0");  // so serve() ends
