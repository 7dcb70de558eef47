// navigator.locks. The registry only says who holds a lock when it is asked: after each change the requests that wait here
// learn what became of them.

const ops = __quillmere__;
const aborted = () => new DOMException("The operation was aborted", "AbortError");

class Lock {
    #name;
    #mode;
    constructor(name, mode) {
        this.#name = name;
        this.#mode = mode;
    }
    get name() { return this.#name; }
    get mode() { return this.#mode; }
}

/// By id: the functions that settle a request's promise to be held.
const waiting = new Map();

function settleWaiting() {
    if (waiting.size === 0) return;
    const { held, pending } = JSON.parse(ops.internal_locks_query());
    const idsOf = requests => new Set(requests.map(({ clientId }) => clientId.slice("lock_".length)));
    const heldIds = idsOf(held), pendingIds = idsOf(pending);
    for (const [id, { resolve, reject }] of waiting) {
        if (pendingIds.has(id)) continue;
        waiting.delete(id);
        heldIds.has(id) ? resolve() : reject(aborted());  // gone: another request has stolen the lock
    }
}

/// Ends when the request is held. Until then the signal can abort it.
async function untilHeld(name, id, signal) {
    let abort;
    const held = new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject });
        abort = () => {
            if (!waiting.delete(id)) return;
            ops.internal_locks_abort(name, id);
            reject(aborted());
        };
    });
    signal?.addEventListener("abort", abort);
    settleWaiting();
    try {
        await held;
    } finally {
        signal?.removeEventListener("abort", abort);
    }
}

class LockManager {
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
        await untilHeld(name, id, signal);
        try {
            return await callback(new Lock(name, mode));
        } finally {
            ops.internal_locks_release(name, id);
            settleWaiting();
        }
    }

    async query() {
        const { held, pending } = JSON.parse(ops.internal_locks_query());
        return { held, pending };
    }
}

navigator.locks = new LockManager();
Object.assign(globalThis, { LockManager, Lock });
