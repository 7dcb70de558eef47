// localStorage and sessionStorage: objects whose properties are the items of a store.

import { apply, defineClass, defineProperty, deleteProperty, requireArguments } from "quillmere:internal/kit";
import { webidl } from "quillmere:internal/webidl";

const { ops } = import.meta.native, { bind } = Function.prototype;
const { DOMString, "unsigned long": unsignedLong } = webidl.converters;

class StorageImpl {
    #persistent;

    constructor(persistent) {
        ops.storage_new(persistent);
        this.#persistent = persistent;
        this[webidl.brand] = webidl.brand;
    }

    get length() { return ops.storage_length(this.#persistent); }
    key(index) {
        const prefix = "Failed to execute 'key' on 'Storage'";
        requireArguments(arguments.length, 1, prefix);
        return ops.storage_key(this.#persistent, unsignedLong(index, prefix, "Argument 1"));
    }
    getItem(key) {
        const prefix = "Failed to execute 'getItem' on 'Storage'";
        requireArguments(arguments.length, 1, prefix);
        return ops.storage_getItem(this.#persistent, DOMString(key, prefix, "Argument 1"));
    }
    setItem(key, value) {
        const prefix = "Failed to execute 'setItem' on 'Storage'";
        requireArguments(arguments.length, 2, prefix);
        key = DOMString(key, prefix, "Argument 1");
        ops.storage_setItem(this.#persistent, key, DOMString(value, prefix, "Argument 2"));
    }
    removeItem(key) {
        const prefix = "Failed to execute 'removeItem' on 'Storage'";
        requireArguments(arguments.length, 1, prefix);
        ops.storage_removeItem(this.#persistent, DOMString(key, prefix, "Argument 1"));
    }
    clear() { ops.storage_clear(this.#persistent); }
    _getPersistent() { return this.#persistent; }
}
defineClass(StorageImpl);

/// An item can't be read as a property if a member of Storage has its name. Assigning always stores an item.
function createStorage(persistent) {
    const item = key => ops.storage_getItem(persistent, key);
    const store = (key, value) => {
        ops.storage_setItem(persistent, key, String(value));
        return true;
    };
    return new Proxy(new StorageImpl(persistent), {
        __proto__: null,
        get(target, key) {
            if (typeof key === "symbol") return target[key];
            if (!(key in target)) return item(key) ?? undefined;
            const value = target[key];
            return typeof value === "function" ? apply(bind, value, [target]) : value;
        },
        set: (target, key, value) => typeof key === "symbol"
            ? defineProperty(target, key, { __proto__: null, value, configurable: true }) : store(key, value),
        has: (target, key) => key in target || (typeof key === "string" && item(key) !== null),
        deleteProperty(target, key) {
            if (typeof key === "symbol") return deleteProperty(target, key);
            ops.storage_removeItem(persistent, key);
            return true;
        },
        defineProperty: (target, key, descriptor) =>
            // ownKeys() may leave out only what is configurable.
            typeof key === "symbol" ? defineProperty(target, key, { __proto__: null, ...descriptor, configurable: true })
                : store(key, descriptor.value),
        ownKeys: () => ops.storage_iterate_keys(persistent),
        preventExtensions: () => false,  // there are always further items
        getOwnPropertyDescriptor(target, key) {
            const value = typeof key === "symbol" || key in target ? null : item(key);
            return value === null ? undefined : { value, enumerable: true, configurable: true, writable: true };
        },
    });
}

/// The store is opened when the global is first read; when that fails, the next reader tries again.
function defineStorage(name, persistent) {
    let storage;
    defineProperty(globalThis, name, {
        __proto__: null, get: () => storage ??= createStorage(persistent), set: undefined, enumerable: true, configurable: true,
    });
}
defineStorage("localStorage", true);
defineStorage("sessionStorage", false);

export { StorageImpl as Storage };
