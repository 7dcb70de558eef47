// Events, abort signals, DOMException, microtasks, marks and base64.
import { check } from "../fixtures/check.js";

delete globalThis.__quillmere__;  // ours go on without it
const log = [];

const target = new EventTarget();
target.addEventListener("a", event => log.push("one", event.eventPhase, event.target === target), { once: true });
target.addEventListener("a", { handleEvent: event => event.preventDefault() });
const controller = new AbortController();
target.addEventListener("a", () => log.push("until aborted"), { signal: controller.signal });
check(() => String(target.dispatchEvent(new Event("a", { cancelable: true }))), String(false));
controller.abort();
target.dispatchEvent(new Event("a"));
check(() => String(log), "one,2,true,until aborted");
const scrolling = new EventTarget();
scrolling.addEventListener("a", event => event.preventDefault(), { passive: true });
check(() => scrolling.dispatchEvent(new Event("a", { cancelable: true })), true);

// Outside of trees, the path of an event is its target, and only while it is there.
{
    const event = new Event("a"), single = new EventTarget(), paths = [];
    single.addEventListener("a", () => paths.push(event.composedPath()));
    check(() => single.dispatchEvent(event) && paths[0][0] === single && [paths[0].length, event.composedPath().length], [1, 0]);
}

// What is added during a dispatch waits for the next event, and what is removed no longer runs.
{
    const changing = new EventTarget(), calls = [];
    const late = () => calls.push("late"), gone = () => calls.push("gone");
    changing.addEventListener("a", () => changing.addEventListener("a", late));
    changing.dispatchEvent(new Event("a"));
    check(() => calls.join(), "");
    changing.addEventListener("a", gone);
    changing.addEventListener("a", gone, true);
    changing.addEventListener("a", gone, { capture: true });
    changing.addEventListener("a", () => changing.removeEventListener("a", gone));
    changing.dispatchEvent(new Event("a"));
    changing.dispatchEvent(new Event("a"));
    check(() => calls.join(), "late,gone,gone,late,gone");
}

// An event climbs through objects that look like nodes: capturing listeners first, from the outside.
class Node extends EventTarget {
    nodeType = 1;
    constructor(name, parentNode = null) { super(), Object.assign(this, { name, parentNode }); }
    getRootNode() { return this.parentNode ? this.parentNode.getRootNode() : this; }
}
const root = new Node("root"), middle = new Node("middle", root), leaf = new Node("leaf", middle);
log.length = 0;
for (const node of [root, middle, leaf]) {
    node.addEventListener("x", event => log.push(`${node.name} ${event.eventPhase}`));
    node.addEventListener("x", event => log.push(`${node.name} capture`), true);
}
leaf.dispatchEvent(new Event("x", { bubbles: true }));
check(() => String(log), "root capture,middle capture,leaf 2,leaf capture,middle 3,root 3");

const any = AbortSignal.any((function* () { yield controller.signal; })());
check(() => String([any.aborted, any.reason.name, any.reason.code]), "true,AbortError,20");
check(() => String([DOMException.ABORT_ERR, any.reason.ABORT_ERR, Object.keys(DOMException).length]), "20,20,25");
for (const value of [
    new DOMException("m"), any, controller, new Event("a"), new CloseEvent("a"), target, new TextEncoder(), new TextDecoder(),
]) check(() => String(value), `${value instanceof DOMException ? "InvalidStateError: m" : `[object ${value.constructor.name}]`}`);
check(() => String([btoa("\xff\x00a"), atob(" /wBh ") === "\xff\x00a"]), "/wBh,true");

performance.mark("start", { startTime: 5 });
check(() => String(performance.measure("m", "start", undefined).startTime), String(5));
performance.measure("n", { start: 1, duration: 2 });
check(() => String(performance.getEntriesByName("n")[0].duration), String(2));
performance.clearMarks("start");
check(() => String(performance.getEntriesByType("mark").length), String(0));

log.length = 0;
queueMicrotask(() => log.push("microtask"));
setTimeout(() => check(() => String(log), "script,microtask"));
log.push("script");

const battery = await navigator.getBattery();
await check(async () => String([battery.charging, battery.level, battery.dischargingTime, battery === await navigator.getBattery()]), "false,1,Infinity,true");
const listener = { count: 0, handleEvent() { this.count++; } };
for (const _ of "12") battery.addEventListener("levelchange", listener);
battery.dispatchEvent(new Event("levelchange"));
battery.removeEventListener("levelchange", listener);
battery.dispatchEvent(new Event("levelchange"));
check(() => String(listener.count), String(1));

// A signal that follows others reaches its listeners, though nobody else holds it.
const late = new AbortController(), reasons = [];
AbortSignal.any([AbortSignal.any([late.signal]), late.signal])
    .addEventListener("abort", event => reasons.push(event.target.reason));
for (let i = 0; i < 20000; i++) AbortSignal.any([late.signal]);
await new Promise(resolve => setTimeout(resolve));
late.signal.addEventListener("abort", () => reasons.push("once"));
late.abort("late");
late.abort("too late");
check(() => String([reasons, late.signal.reason]), "once,late,late");
