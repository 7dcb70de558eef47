// Native libraries. The functions that scripts call are native ones; nothing stands between.

import { define, entries } from "quillmere:internal/kit";

const { copyMemory, decodeText, libraryFunction, ops, pointerFunction, readCString } = import.meta.native;

class DynamicLibrary {
    #id;
    #symbols;

    constructor(id, symbols) {
        this.#id = id;
        this.#symbols = symbols;
    }
    get symbols() { return this.#symbols; }
    close() { ops.ffi_dlclose(this.#id); }
}

/// `filename` is a text or a URL. A function that is missing leaves the library loaded.
export const dlopen = (filename, symbols) => {
    const path = typeof filename === "string" ? filename : filename.pathname && decodeURIComponent(filename.pathname);
    const id = ops.ffi_dlopen(path, symbols);
    const functions = {};
    for (const [name, definition] of entries(symbols)) {
        ops.ffi_dlopen_get_symbol(id, name, definition);
        define(functions, name, libraryFunction(id, name), true);
    }
    return new DynamicLibrary(id, functions);
};

export class UnsafeCallback {
    #id;
    #definition;
    #callback;
    #pointer;

    constructor(definition, callback) {
        this.#definition = definition;
        this.#callback = callback;
        this.#id = ops.ffi_create_callback(definition, callback);
        this.#pointer = UnsafePointer.create(ops.ffi_get_callback_pointer(this.#id));
    }
    get callback() { return this.#callback; }
    get definition() { return this.#definition; }
    get pointer() { return this.#pointer; }
    ref() { return new UnsafeCallback(this.#definition, this.#callback); }
    unref() { return new UnsafeCallback(this.#definition, this.#callback); }
    close() { ops.ffi_callback_close(this.#id); }
}

export class UnsafeFnPointer {
    #pointer;
    #definition;
    #call;

    constructor(pointer, definition) {
        this.#pointer = pointer;
        this.#definition = definition;
        this.#call = pointerFunction(pointer, definition);
    }
    get definition() { return this.#definition; }
    get pointer() { return this.#pointer; }
    get call() { return this.#call; }
}

export class UnsafePointer {
    static create(value) { return ops.ffi_pointer_create(Number(value)); }
    static equals(a, b) { return ops.ffi_pointer_equals(a, b); }
    static of(value) { return ops.ffi_pointer_of(value); }
    static offset(value, offset) { return ops.ffi_pointer_offset(value, offset); }
    static value(value) { return ops.ffi_pointer_value(value); }
}

// Places for the numbers that are read
const [byte, short, word, long] = [1, 2, 4, 8].map(size => new DataView(new ArrayBuffer(size)));

export class UnsafePointerView {
    #pointer;

    constructor(pointer) { this.#pointer = pointer; }
    get pointer() { return this.#pointer; }

    getArrayBuffer(byteLength, byteOffset = 0) { return ops.ffi_read_memory(this.#pointer, byteOffset, byteLength); }
    #read(place, byteOffset) {
        copyMemory(this.#pointer, byteOffset, place);
        return place;
    }

    getBool(byteOffset = 0) { return this.#read(byte, byteOffset).getUint8(0) !== 0; }
    getInt8(byteOffset = 0) { return this.#read(byte, byteOffset).getInt8(0); }
    getUint8(byteOffset = 0) { return this.#read(byte, byteOffset).getUint8(0); }
    getInt16(byteOffset = 0, littleEndian = true) { return this.#read(short, byteOffset).getInt16(0, littleEndian); }
    getUint16(byteOffset = 0, littleEndian = true) { return this.#read(short, byteOffset).getUint16(0, littleEndian); }
    getInt32(byteOffset = 0, littleEndian = true) { return this.#read(word, byteOffset).getInt32(0, littleEndian); }
    getUint32(byteOffset = 0, littleEndian = true) { return this.#read(word, byteOffset).getUint32(0, littleEndian); }
    getBigInt64(byteOffset = 0, littleEndian = true) { return this.#read(long, byteOffset).getBigInt64(0, littleEndian); }
    getBigUint64(byteOffset = 0, littleEndian = true) { return this.#read(long, byteOffset).getBigUint64(0, littleEndian); }
    getFloat32(byteOffset = 0, littleEndian = true) { return this.#read(word, byteOffset).getFloat32(0, littleEndian); }
    getFloat64(byteOffset = 0, littleEndian = true) { return this.#read(long, byteOffset).getFloat64(0, littleEndian); }
    getPointer(byteOffset = 0) { return UnsafePointer.create(this.getBigUint64(byteOffset)); }
    getCString(byteOffset = 0) { return decodeText(readCString(this.#pointer, byteOffset), "utf-8", false, false); }
    copyInto(destination, byteOffset = 0) { return copyMemory(this.#pointer, byteOffset, destination); }
}
