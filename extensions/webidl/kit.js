// The ground on which embedded sources stand. Scripts may replace whatever they can reach: methods of arrays, members of
// Object.prototype, globals. What comes from here stays as it is, whenever it is first imported. (The names of ECMA-262's
// globals, such as Map, mean the engine's own in embedded sources.)

/// `builtin("array_prototype")`: a new object with the members that the engine gives a builtin; it inherits nothing.
/// engine/builtins/builtins.def has the names.
/// `load(specifier)`: the exports of an embedded module that is needed late or seldom, so that it runs only now.
export const { builtin, load } = import.meta.native;

export const {
    apply, defineProperty, deleteProperty, getOwnPropertyDescriptor, getPrototypeOf, ownKeys, setPrototypeOf,
} = builtin("reflect");
export const { assign, entries, freeze, fromEntries, hasOwn, keys } = builtin("object");
export const { parse: parseJSON, stringify: toJSON } = builtin("json");
export const { isArray } = builtin("array");

/// A builtin's method as a function that takes the object first: `methodOf("map_prototype", "set")(map, key, value)`.
export const methodOf = (type, name) => {
    const { [name]: method } = builtin(type);
    return (object, ...parameters) => apply(method, object, parameters);
};
export const getterOf = (type, key) => {
    const { get } = getOwnPropertyDescriptor(builtin(type), key);
    return object => apply(get, object, []);
};

// --- Collections

/// An Array of our own, for whatever a source keeps or walks over. Scripts get arrays: `[...list]`.
export class List extends Array {
    static { setPrototypeOf(this.prototype, builtin("array_prototype")); }
    static [Symbol.species] = this;
    static from(items) {
        const list = new List();
        for (const item of items) list.push(item);
        return list;
    }
}
/// A Map and a Set of our own.
export class SafeMap extends Map {
    static { setPrototypeOf(this.prototype, builtin("map_prototype")); }
}
export class SafeSet extends Set {
    static { setPrototypeOf(this.prototype, builtin("set_prototype")); }
}

const { cleanUp } = import.meta.native;
/// Frees what native code keeps for objects, once they are gone: `new NativeParts(free)`, then `register(object, part)`. The
/// callbacks of other registries wait for the end of the turn, but a loop may make thousands of objects in one.
export class NativeParts extends FinalizationRegistry {
    static { setPrototypeOf(this.prototype, builtin("finalization_registry_prototype")); }
    register(object, part, token = undefined) {
        cleanUp(this);
        super.register(object, part, token);
    }
}

// --- Promises: native functions make and settle them, whatever scripts have done to Promise

/// newPromise(handled): a pending one; when `handled`, its rejection is never reported. `resolve(promise, value)` and
/// `reject(promise, reason)` settle it; without a promise, or when it is settled, they do nothing.
/// `call(callback, receiver, ...parameters)` answers a promise of the result: rejected if the callback throws, undefined if
/// there is no callback.
export const { newPromise, resolve, reject, isSettled, call } = import.meta.native;

const { then } = import.meta.native;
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

/// The engine's own, whatever scripts have made of the global one.
export const { setTimeout } = import.meta.native;

const { placeOf } = import.meta.native;
/// Reports an error on the console, the last of `what`, and tells where it was made; the program goes on.
export const report = (...what) => {
    const place = placeOf(what[what.length - 1]);
    if (place) append(what, `(${place})`);
    load("quillmere:internal/console").console.error(...what);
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
    const state = typeof self === "object" && self !== null && find(self);
    if (!state) throw new TypeError(message);
    return state;
};

/// Tells a constructor that an embedded source calls it, with a state that exists already: `new Headers(given, state)`.
export const given = Symbol("given");

/// Defines a property that scripts can change.
export const define = (object, key, value, enumerable = false) =>
    defineProperty(object, key, { __proto__: null, value, writable: true, enumerable, configurable: true });

/// Adds an item to the end of an array that scripts see.
export const append = (array, item) => {
    const { length } = array;
    if (length in array) define(array, length, item, true);  // Array.prototype has such an item: setting it may do anything
    else array[length] = item;
};

/// Gives `target` the property that `source` has under the name.
export const copyProperty = (target, source, name) =>
    defineProperty(target, name, { __proto__: null, ...getOwnPropertyDescriptor(source, name) });

/// Makes methods and accessors enumerable.
export const showMembers = holder => {
    for (const key of ownKeys(holder)) {
        if (typeof key !== "string" || key === "constructor") continue;
        const descriptor = getOwnPropertyDescriptor(holder, key);
        if (!hasOwn(descriptor, "value") || typeof descriptor.value === "function")
            defineProperty(holder, key, { __proto__: null, enumerable: true });
    }
};
/// Makes a class look as web interfaces do: its members are enumerable, and its objects carry a tag.
export const defineClass = (Class, tag = Class.name) => {
    showMembers(Class);
    showMembers(Class.prototype);
    defineProperty(Class.prototype, Symbol.toStringTag, { __proto__: null, value: tag, configurable: true });
    return Class;
};
/// Makes the iterators of a web interface, which carry the tag. Answers a function `(holder, select)`: its iterators walk
/// over `holder.list`, as that is at each step.
export const defineIterator = tag => {
    let check;
    class Iterator {
        #holder;
        #select;
        #index = 0;
        static { check = receiver(self => #holder in self); }

        constructor(holder, select) {
            this.#holder = holder;
            this.#select = select;
        }
        next() {
            check(this);
            const entry = this.#holder?.list[this.#index++];
            if (entry) return { value: this.#select(entry), done: false };
            this.#holder = null;
            return { value: undefined, done: true };
        }
    }
    delete Iterator.prototype.constructor;
    setPrototypeOf(Iterator.prototype, getPrototypeOf(getPrototypeOf(new List().values())));
    defineClass(Iterator, tag);
    return (holder, select) => new Iterator(holder, select);
};
