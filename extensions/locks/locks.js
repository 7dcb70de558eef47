// navigator.locks. The native registry knows who holds a lock, but calls nobody: after each change, the requests that wait
// here are looked up in it.

import { parseJSON, SafeMap } from "quillmere:internal/kit";
import { DOMException } from "quillmere:internal/web/dom_exception";

const { ops, requestState } = import.meta.native;
const aborted = () => new DOMException("The operation was aborted", "AbortError");

export class Lock {
    #name;
    #mode;
    constructor(name, mode) {
        this.#name = name;
        this.#mode = mode;
    }
    get name() { return this.#name; }
    get mode() { return this.#mode; }
}

/// By name, in their order: the requests that wait, each an id with the functions that settle its promise to be held.
const waiting = new SafeMap();

/// Tells a request what became of it. False: it still waits.
function settle(name, id) {
    const state = requestState(name, id);
    if (state === "pending") return false;
    const requests = waiting.get(name), { resolve, reject } = requests.get(id);
    requests.delete(id);
    if (requests.size === 0) waiting.delete(name);
    state === "held" ? resolve() : reject(aborted());  // gone: another request has stolen the lock
    return true;
}
/// A lock is handed on from the front of its queue.
function settleWaiting(name) {
    for (const id of waiting.get(name)?.keys() ?? []) if (!settle(name, id)) return;
}

/// Ends when the request is held. Until then the signal can abort it.
async function untilHeld(name, id, signal) {
    let abort;
    const held = new Promise((resolve, reject) => {
        if (!waiting.has(name)) waiting.set(name, new SafeMap());
        const requests = waiting.get(name);
        requests.set(id, { resolve, reject });
        abort = () => {
            if (!requests.delete(id)) return;
            if (requests.size === 0) waiting.delete(name);
            ops.internal_locks_abort(name, id);
            reject(aborted());
        };
    });
    signal?.addEventListener("abort", abort);
    settle(name, id);
    try {
        await held;
    } finally {
        signal?.removeEventListener("abort", abort);
    }
}

export class LockManager {
    async request(name, callback, options = {}) {
        if (typeof name !== "string" || name.startsWith("-"))
            throw new DOMException("Invalid lock name", "NotSupportedError");
        const { signal } = options, mode = options.mode || "exclusive";
        const ifAvailable = options.ifAvailable || false, steal = options.steal || false;
        if (ifAvailable && steal)
            throw new DOMException("Cannot specify both 'ifAvailable' and 'steal' options", "NotSupportedError");
        if (typeof callback !== "function") throw new DOMException("Callback must be a function", "TypeError");
        if (signal?.aborted) throw aborted();

        const id = ops.internal_locks_request(name, mode, ifAvailable, steal);
        if (id === "not_available") {
            await undefined;  // a callback never runs within the call of request()
            return callback(null);
        }
        if (steal) settleWaiting(name);
        await untilHeld(name, id, signal);
        try {
            return await callback(new Lock(name, mode));
        } finally {
            ops.internal_locks_release(name, id);
            settleWaiting(name);
        }
    }

    async query() {
        const { held, pending } = parseJSON(ops.internal_locks_query());
        return { held, pending };
    }
}
