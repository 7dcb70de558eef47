// Message channels: two ports of one runtime.
import { check, settle } from "../fixtures/check.js";

const { port1, port2 } = new MessageChannel();
const log = [];
port2.addEventListener("message", ({ data, ports }) => log.push(data, ports.length));
port1.postMessage("a");
port1.postMessage({ b: 1 });
await settle();
check(() => log, []);

port2.start();
check(() => log, []);
await settle();
check(() => log.splice(0), ["a", 0, { b: 1 }, 0]);

const handler = ({ data }) => log.push(`handler ${data}`);
port1.onmessage = () => log.push("replaced");
port1.onmessage = handler;
check(() => port1.onmessage === handler, true);
const { buffer } = new Uint8Array(4);
port2.postMessage(buffer, [buffer]);
check(() => buffer.detached, true);
check(() => port2.postMessage(() => 1), "DataCloneError: Function objects cannot be cloned");
await settle();
check(() => log.splice(0), ["handler [object ArrayBuffer]"]);

port2.postMessage("late");
port1.close();
port2.postMessage("later");
await settle();
check(() => log, []);
