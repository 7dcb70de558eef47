// What all kinds of streams need.

import { apply, dictionary, isSettled, List, newPromise, receiver, reject } from "quillmere:internal/kit";

/// Only embedded sources can construct controllers and requests: they pass this as the first argument.
export const internal = {};
export const checkInternal = token => {
    if (token !== internal) throw new TypeError("Illegal constructor");
};

export const rethrow = reason => {
    throw reason;
};

/// Rejects the handled promise that a holder has under a key; one that is settled gives way to a new one.
export const replaceRejected = (holder, key, reason) => {
    if (isSettled(holder[key])) holder[key] = newPromise(true);
    reject(holder[key], reason);
};

/// The `closed` of a reader or writer, for a script. A transferred stream has `onWatched` (transfer.js): it must not be
/// collected while a script waits for its end, which only the other realm can bring.
export const watchClosed = holder => {
    holder.stream?.onWatched?.();
    return holder.closed;
};

// --- Arguments

const incompatibleText = "Incompatible stream receiver";
export const incompatible = () => {
    throw new TypeError(incompatibleText);
};
export const streamReceiver = find => receiver(find, incompatibleText);
export const method = (holder, name) => {
    const value = holder[name];
    if (value !== undefined && typeof value !== "function") throw new TypeError(`${String(name)} must be callable`);
    return value;
};
export const readStrategy = strategy => {
    strategy = dictionary(strategy);
    return { highWaterMark: strategy.highWaterMark, size: method(strategy, "size") };
};
export const toHighWaterMark = (value, missing) => {
    if (value === undefined) return missing;
    value = +value;
    if (!(value >= 0)) throw new RangeError("Invalid high water mark");
    return value;
};
export const toByteCount = value => {
    value = +value;
    if (!(value >= 0 && value <= Number.MAX_SAFE_INTEGER)) throw new TypeError("Invalid byte count");
    return Math.floor(value);
};
export const toEnum = (value, allowed) => {
    if (typeof value === "symbol" || `${value}` !== allowed) throw new TypeError("Invalid enumeration value");
    return allowed;
};

// --- Queues

/// The size of a chunk, as the strategy sees it.
export const measure = (size, chunk) => size === undefined ? 1 : +apply(size, undefined, [chunk]);
export const checkSize = size => {
    if (!(size >= 0 && size < Infinity)) throw new RangeError("Invalid chunk size");
    return size;
};

/// Chunks in their order, each with its size.
export class Queue {
    entries = new List();
    total = 0;

    push(entry) {
        this.entries.push(entry);
        this.total += entry.size;
    }
    unshift(entry) {
        this.entries.unshift(entry);
        this.total += entry.size;
    }
    shift() {
        const entry = this.entries.shift();
        this.shrink(entry.size);
        return entry;
    }
    /// Rounding never makes the total negative.
    shrink(size) { this.total = size < this.total ? this.total - size : 0; }
    clear() {
        this.total = 0;
        return this.entries.splice(0);
    }
}
