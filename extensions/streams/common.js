// What all kinds of streams need. Promises are handled by the functions that exist when the streams are loaded, so
// scripts that replace them later change nothing here.

const { apply } = Reflect;
const OwnPromise = Promise;
const { resolve: promiseResolve, prototype: { then } } = Promise;

/// Only embedded sources can construct controllers and requests: they hand this over.
export const internal = {};
export const checkInternal = token => {
    if (token !== internal) throw new TypeError("Illegal constructor");
};

const nothing = () => {};
export const rethrow = reason => {
    throw reason;
};

/// Attaches both reactions. Answers the derived promise.
export const upon = (promise, fulfilled = nothing, rejected = nothing) => apply(then, promise, [fulfilled, rejected]);
export const resolved = value => apply(promiseResolve, OwnPromise, [value]);
export const failed = reason => new OwnPromise((_, reject) => reject(reason));
/// The result as a promise, also of a function that throws.
export const attempt = operation => {
    try {
        return resolved(operation());
    } catch (error) {
        return failed(error);
    }
};
export const call = (callback, receiver, parameters) =>
    callback === undefined ? resolved() : attempt(() => apply(callback, receiver, parameters));

/// A promise with its settle functions. When `handled`, its rejection is never reported.
export const deferred = handled => {
    const result = { promise: undefined, resolve: undefined, reject: undefined, settled: false };
    result.promise = new OwnPromise((resolve, reject) => {
        result.resolve = value => {
            result.settled = true;
            resolve(value);
        };
        result.reject = reason => {
            result.settled = true;
            reject(reason);
        };
    });
    if (handled) upon(result.promise);
    return result;
};
/// Rejects the handled promise that a holder has under a key; one that is settled gives way to a new one.
export const replaceRejected = (holder, key, reason) => {
    if (holder[key].settled) holder[key] = deferred(true);
    holder[key].reject(reason);
};

// --- Arguments

export const isObject = value => value !== null && (typeof value === "object" || typeof value === "function");
export const incompatible = () => {
    throw new TypeError("Incompatible stream receiver");
};
export const dictionary = value => {
    if (value === undefined || value === null) return { __proto__: null };
    if (!isObject(value)) throw new TypeError("Expected a dictionary");
    return value;
};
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
    #entries = [];
    total = 0;

    get length() { return this.#entries.length; }
    get first() { return this.#entries[0]; }
    push(entry) {
        this.#entries.push(entry);
        this.total += entry.size;
    }
    /// In front of all others.
    unshift(entry) {
        this.#entries.unshift(entry);
        this.total += entry.size;
    }
    shift() {
        const entry = this.#entries.shift();
        this.shrink(entry.size);
        return entry;
    }
    /// Rounding never makes the total negative.
    shrink(size) { this.total = Math.max(0, this.total - size); }
    clear() {
        this.total = 0;
        return this.#entries.splice(0);
    }
}
