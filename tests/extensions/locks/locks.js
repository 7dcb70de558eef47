// navigator.locks: who holds a lock, and in which order.
import { check } from "../fixtures/check.js";

const { locks } = navigator;
/// A callback that holds its lock until release() is called.
function holder() {
    let release, taken;
    const end = new Promise(resolve => { release = resolve; }), isHeld = new Promise(resolve => { taken = resolve; });
    return { callback: lock => (taken(lock), end), release, isHeld };
}
const state = async () => {
    const { held, pending } = await locks.query();
    const list = requests => requests.map(({ name, mode }) => `${name} ${mode}`).join();
    return `${list(held)}|${list(pending)}`;
};

await check(() => state(), "|");
await check(() => locks.request('a "name"', lock => `${lock.name} ${lock.mode}`), 'a "name" exclusive');
await check(() => locks.request("a", () => { throw new RangeError("mine"); }), "RangeError: mine");
await check(() => state(), "|");

// Exclusive requests wait; shared ones pass them as long as the lock is shared.
const log = [], first = holder(), second = holder();
const done = [locks.request("a", first.callback, { mode: "shared" })];
done.push(locks.request("a", second.callback));
done.push(locks.request("a", () => log.push("shared"), { mode: "shared" }));
await done[2];
await check(() => state(), "a shared|a exclusive");
await check(() => locks.request("a", lock => lock, { ifAvailable: true }), null);
first.release("result");
await check(async () => await done[0], "result");
await second.isHeld;
await check(() => state(), "a exclusive|");
await check(() => locks.request("a", lock => lock, { mode: "shared", ifAvailable: true }), null);

// A signal ends the waiting, not the holding.
const waits = new AbortController(), never = () => log.push("never");
const waiting = locks.request("a", never, { signal: waits.signal });
waits.abort();
await check(() => waiting, "AbortError: The operation was aborted");
await check(() => locks.request("a", never, { signal: waits.signal }), "AbortError: The operation was aborted");
const next = locks.request("a", () => "next");
second.release();
await done[1];
await check(() => next, "next");
await check(() => state(), "|");
const holds = new AbortController(), third = holder();
const kept = locks.request("a", third.callback, { signal: holds.signal });
await third.isHeld;
holds.abort();
await check(() => state(), "a exclusive|");

// Stealing takes the lock and sends the queue away.
const queued = locks.request("a", never);
await check(() => locks.request("a", state, { steal: true }), "a exclusive|");
await check(() => queued, "AbortError: The operation was aborted");
third.release("kept");
await check(async () => await kept, "kept");
check(() => log.join(), "shared");

const many = await Promise.all(Array.from({ length: 10_000 }, (_, i) => locks.request("many", () => i)));
check(() => many.every((value, i) => value === i), true);

await check(() => locks.request("-a", never), "NotSupportedError: Invalid lock name");
await check(() => locks.request("a", {}, never), "TypeError: Callback must be a function");
await check(() => locks.request("a", never, { steal: true, ifAvailable: true }), "NotSupportedError: Cannot specify both 'ifAvailable' and 'steal' options");

const { internal_locks_release: release, internal_locks_request: request } = __quillmere__;
check(() => release("a", "1"), "error:Lock with ID 1 not found");
check(() => release("never asked for", "1"), "error:No locks found for name 'never asked for'");
// Free names don't pile up.
for (let i = 0; i < 2000; i++) release(`order ${i}`, request(`order ${i}`));
check(() => release("order 1999", "1"), "error:No locks found for name 'order 1999'");
