// navigator.locks: who holds a lock, and in which order.
import { assertEqual, assertRejects } from "../fixtures/check.js";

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

assertEqual(await state(), "|");
assertEqual(await locks.request('a "name"', lock => `${lock.name} ${lock.mode}`), 'a "name" exclusive');
await assertRejects(locks.request("a", () => { throw new RangeError("mine"); }), "RangeError: mine");
assertEqual(await state(), "|");

// Exclusive requests wait; shared ones pass them as long as the lock is shared.
const log = [], first = holder(), second = holder();
const done = [locks.request("a", first.callback, { mode: "shared" })];
done.push(locks.request("a", second.callback));
done.push(locks.request("a", () => log.push("shared"), { mode: "shared" }));
await done[2];
assertEqual(await state(), "a shared|a exclusive");
assertEqual(await locks.request("a", lock => lock, { ifAvailable: true }), null);
first.release("result");
assertEqual(await done[0], "result");
await second.isHeld;
assertEqual(await state(), "a exclusive|");

// A signal ends the waiting, not the holding.
const waits = new AbortController(), never = () => log.push("never");
const waiting = locks.request("a", never, { signal: waits.signal });
waits.abort();
await assertRejects(waiting, "AbortError: The operation was aborted");
await assertRejects(locks.request("a", never, { signal: waits.signal }), "AbortError: The operation was aborted");
second.release();
await done[1];
assertEqual(await state(), "|");
const holds = new AbortController(), third = holder();
const kept = locks.request("a", third.callback, { signal: holds.signal });
await third.isHeld;
holds.abort();
assertEqual(await state(), "a exclusive|");

// Stealing takes the lock and sends the queue away.
const queued = locks.request("a", never);
assertEqual(await locks.request("a", state, { steal: true }), "a exclusive|");
await assertRejects(queued, "AbortError: The operation was aborted");
third.release("kept");
assertEqual(await kept, "kept");
assertEqual(log.join(), "shared");

const many = await Promise.all(Array.from({ length: 10_000 }, (_, i) => locks.request("many", () => i)));
assertEqual(many.every((value, i) => value === i), true);

await assertRejects(locks.request("-a", never), "NotSupportedError: Invalid lock name");
await assertRejects(locks.request("a", {}, never), "TypeError: Callback must be a function");
await assertRejects(locks.request("a", never, { steal: true, ifAvailable: true }),
    "NotSupportedError: Cannot specify both 'ifAvailable' and 'steal' options");

const { internal_locks_release: release } = __quillmere__;
assertEqual(release("a", "1"), "error:Lock with ID 1 not found");
assertEqual(release("never asked for", "1"), "error:No locks found for name 'never asked for'");
