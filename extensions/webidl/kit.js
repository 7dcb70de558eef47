// The ground on which embedded sources stand. Scripts may replace whatever they can reach: methods of arrays, members of
// Object.prototype, every global. What comes from here stays as it is, whenever it is first imported.

/// `builtin("Array.prototype")`: a new object with the members that the engine gives a builtin. It inherits nothing.
const { builtin, then } = import.meta.native;

/// `load(specifier)`: the exports of an embedded module that is needed late or seldom, so that it runs only now.
export const { load } = import.meta.native;

export const {
    apply, construct, defineProperty, deleteProperty, getOwnPropertyDescriptor, getPrototypeOf, ownKeys, setPrototypeOf,
} = builtin("Reflect");
export const { assign, entries, freeze, fromEntries, hasOwn, keys, values } = builtin("Object");
export const { parse: parseJSON, stringify: toJSON } = builtin("JSON");
export const { isArray } = builtin("Array");

// --- Collections

/// An Array of our own, for whatever a source keeps or walks over. Scripts get arrays: `[...list]`.
export class List extends Array {
    static { setPrototypeOf(this.prototype, builtin("Array.prototype")); }
    static [Symbol.species] = this;
    static from(items) {
        const list = new List();
        for (const item of items) list.push(item);
        return list;
    }
}
/// A Map and a Set of our own.
export class SafeMap extends Map {
    static { setPrototypeOf(this.prototype, builtin("Map.prototype")); }
}
export class SafeSet extends Set {
    static { setPrototypeOf(this.prototype, builtin("Set.prototype")); }
}

// --- Promises: native functions make and settle them, whatever scripts have done to Promise

/// newPromise(handled): a pending one; when `handled`, its rejection is never reported. `resolve(promise, value)` and
/// `reject(promise, reason)` settle it; without a promise, or when it is settled, they do nothing.
/// `call(callback, receiver, ...parameters)` answers the result as a promise, also of a callback that throws or that isn't
/// there.
export const { newPromise, resolve, reject, isSettled, call } = import.meta.native;

const nothing = () => {};
/// Attaches both reactions. Answers the derived promise.
export const upon = (promise, fulfilled = nothing, rejected = nothing) => then(promise, fulfilled, rejected);
export const resolved = value => {
    const promise = newPromise(false);
    resolve(promise, value);
    return promise;
};
export const failed = reason => {
    const promise = newPromise(false);
    reject(promise, reason);
    return promise;
};

// --- Arguments

export const isObject = value => value !== null && (typeof value === "object" || typeof value === "function");

/// The text of an argument, with U+FFFD for lone surrogates.
export const toText = value => {
    if (typeof value === "symbol") throw new TypeError("Cannot convert a Symbol to a string");
    return `${value}`.toWellFormed();
};

/// An argument that holds options. Its members are read once each, in the order of their names.
export const dictionary = (value, message = "Expected a dictionary") => {
    if (value === undefined || value === null) return { __proto__: null };
    if (!isObject(value)) throw new TypeError(message);
    return value;
};

export const requireArguments = (given, required, prefix) => {
    if (given >= required) return;
    const before = prefix ? `${prefix}: ` : "";
    throw new TypeError(`${before}${required} argument${required === 1 ? "" : "s"} required, but only ${given} present`);
};

// --- Classes

/// How a class reads the private state of its objects, and refuses all others. The state is never false:
///
///     let stateOf;
///     class Blob {
///         #state;
///         static { stateOf = receiver(self => #state in self && self.#state); }
///         get size() { return stateOf(this).bytes.length; }
export const receiver = (find, message = "Illegal invocation") => self => {
    const state = isObject(self) && find(self);
    if (!state) throw new TypeError(message);
    return state;
};

/// Defines a property that scripts can change.
export const define = (object, key, value, enumerable = false) =>
    defineProperty(object, key, { __proto__: null, value, writable: true, enumerable, configurable: true });

/// Makes a class look as web interfaces do: its members are enumerable, and its objects carry a tag.
export const defineClass = (Class, tag = Class.name) => {
    for (const holder of [Class, Class.prototype]) {
        for (const key of ownKeys(holder)) {
            if (typeof key !== "string" || key === "constructor") continue;
            const descriptor = getOwnPropertyDescriptor(holder, key);
            if (!hasOwn(descriptor, "value") || typeof descriptor.value === "function")
                defineProperty(holder, key, { __proto__: null, enumerable: true });
        }
    }
    defineProperty(Class.prototype, Symbol.toStringTag, { __proto__: null, value: tag, configurable: true });
    return Class;
};
