// structuredClone and the packets in which workers and transferred streams send values.
//
// A value becomes a tree of records, one for each value in it. Objects are numbered in the order in which they are met; from
// the second time on, a reference is written, so shared objects and cycles survive. Only packets turn the records into text.
// Records hold no object of the script's: workers get their buffers without a copy.

import {
    define, getOwnPropertyDescriptor, getPrototypeOf, getterOf, hasOwn, isArray, keys, List, load, methodOf, parseJSON,
    SafeMap, SafeSet, toJSON,
} from "quillmere:internal/kit";
import { DOMException } from "quillmere:internal/web/dom_exception";

const { prototype: objectPrototype } = Object;
const arrayTypes = {
    Int8Array, Uint8Array, Uint8ClampedArray, Int16Array, Uint16Array, Int32Array, Uint32Array, Float32Array, Float64Array,
    BigInt64Array, BigUint64Array,
};
const errorTypes = { Error, EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError };

/// A copy of plain data; undefined: there is more in the value than that.
const { clonePlain } = import.meta.native;

const cloneError = message => new DOMException(message, "DataCloneError");
const isCloneError = error => error instanceof DOMException && error.name === "DataCloneError";

const elementTypeOf = getterOf("typed_array_prototype", Symbol.toStringTag);
const isDetached = getterOf("array_buffer_prototype", "detached");
const byteLengthOf = getterOf("array_buffer_prototype", "byteLength");
const takeBytes = methodOf("array_buffer_prototype", "transferToFixedLength");
const joinNumbers = methodOf("typed_array_prototype", "join");
const entriesOf = methodOf("map_prototype", "entries"), setEntry = methodOf("map_prototype", "set");
const valuesOf = methodOf("set_prototype", "values"), addValue = methodOf("set_prototype", "add");
const timeOf = methodOf("date_prototype", "getTime");

/// Loaded when needed: most clones hold no streams.
const streams = () => load("quillmere:internal/streams/transfer").streamTransfer;

// --- Writing

/// Numbers that JSON lacks are written as text.
const numberData = number => Object.is(number, -0) ? "-0" : Number.isFinite(number) ? number : String(number);

const wrappers = [
    { Type: Boolean, toData: value => value, valueOf: methodOf("boolean_prototype", "valueOf") },
    { Type: Number, toData: numberData, valueOf: methodOf("number_prototype", "valueOf") },
    { Type: String, toData: value => value, valueOf: methodOf("string_prototype", "valueOf") },
    { Type: BigInt, toData: String, valueOf: methodOf("bigint_prototype", "valueOf") },
];

function writeTree(value, transferList) {
    const ids = new SafeMap(), sharedValues = new List();

    function write(value) {
        switch (typeof value) {
            case "number": {
                const data = numberData(value);
                return { type: typeof data === "string" ? "number" : "primitive", value: data };
            }
            case "bigint": return { type: "bigint", value: String(value) };
            case "symbol": throw cloneError("Symbol values cannot be cloned");
            case "function": throw cloneError("Function objects cannot be cloned");
            case "object": return value === null ? { type: "primitive", value } : writeObject(value);
            default: return { type: "primitive", value };
        }
    }

    function writeObject(object) {
        const known = ids.get(object);
        if (known !== undefined) return { type: "reference", id: known };
        const id = ids.size;
        ids.set(object, id);

        if (isArray(object)) return writeArray(object, id);
        // Data may have a key "constructor" itself.
        const constructor = getPrototypeOf(object)?.constructor;
        if (constructor === undefined || constructor === Object) {
            const properties = { __proto__: null };
            for (const key of keys(object))
                if (hasOwn(object, key)) properties[key] = write(object[key]);  // a getter may have deleted it
            return { type: "Object", id, properties };
        }
        for (const { Type, toData, valueOf } of wrappers) {
            if (object instanceof Type) return { type: Type.name, id, value: toData(valueOf(object)) };
        }
        if (object instanceof Date) return { type: "Date", id, value: numberData(timeOf(object)) };
        if (object instanceof RegExp) throw cloneError("RegExp objects are not yet supported for cloning in this runtime");
        if (object instanceof ArrayBuffer) return writeBuffer(object, id);
        if (object instanceof SharedArrayBuffer)
            return { type: "SharedArrayBuffer", id, sharedIndex: sharedValues.push(object) - 1 };
        if (ArrayBuffer.isView(object)) {
            const buffer = write(object.buffer), byteOffset = Number(object.byteOffset), constructor = elementTypeOf(object);
            return constructor
                ? { type: "TypedArray", id, constructor, buffer, byteOffset, length: Number(object.length) }
                : { type: "DataView", id, buffer, byteOffset, byteLength: Number(object.byteLength) };
        }
        if (object instanceof Map)
            return { type: "Map", id, entries: List.from(entriesOf(object)).map(([key, value]) => [write(key), write(value)]) };
        if (object instanceof Set) return { type: "Set", id, values: List.from(valuesOf(object)).map(value => write(value)) };
        if (object instanceof DOMException)
            return { type: "DOMException", id, name: String(object.name), message: String(object.message) };
        if (object instanceof Error) {
            const { name, stack } = object, message = getOwnPropertyDescriptor(object, "message");
            return {
                type: "Error", id,
                name: typeof name === "string" && hasOwn(errorTypes, name) ? name : "Error",
                message: message && hasOwn(message, "value") ? String(message.value) : "",
                stack: typeof stack === "string" ? stack : undefined,
            };
        }
        if (streams().kind(object)) {
            const transferIndex = transferList.indexOf(object);
            if (transferIndex < 0) throw cloneError("Streams must be transferred");
            return { type: "TransferredStream", id, transferIndex };
        }
        throw cloneError(`${constructor?.name || "Object"} objects cannot be cloned`);
    }

    /// `elements` reach to the first hole; what lies behind it is written with its index, since a long array may be nearly
    /// empty.
    function writeArray(array, id) {
        const length = array.length >>> 0, elements = [];  // a proxy may answer anything
        const record = { type: "Array", id, length, elements, behindHole: undefined };
        for (let i = 0; i < length; i++) {
            const value = array[i];
            if (value === undefined && !(i in array)) break;
            elements[i] = write(value);
        }
        if (elements.length === length) return record;
        record.behindHole = new List();
        for (const key of keys(array)) {
            const index = key >>> 0;
            if (index > elements.length && index < length && String(index) === key)
                record.behindHole.push([index, write(array[index])]);
        }
        return record;
    }

    function writeBuffer(buffer, id) {
        const transferIndex = transferList.indexOf(buffer);
        if (transferIndex >= 0)
            return { type: "ArrayBuffer", id, transfer: true, transferIndex, byteLength: byteLengthOf(buffer) };
        try {
            const copy = new Uint8Array(byteLengthOf(buffer));
            copy.set(new Uint8Array(buffer));
            return { type: "ArrayBuffer", id, transfer: false, bytes: copy.buffer };
        } catch (error) {
            throw cloneError(`Failed to serialize ArrayBuffer: ${error}`);
        }
    }

    try {
        return { root: write(value), sharedValues };
    } catch (error) {
        throw isCloneError(error) ? error : cloneError("Failed to serialize value for cloning");
    }
}

function validateTransferList(list) {
    if (list.length === 0) return;
    const seen = new SafeSet();
    for (const item of list) {
        const isBuffer = item instanceof ArrayBuffer;
        if (seen.has(item) || !(isBuffer || streams().kind(item)))
            throw cloneError("Invalid or duplicate transferable");
        if (isBuffer && isDetached(item)) throw cloneError("Cannot transfer a detached ArrayBuffer");
        seen.add(item);
    }
    if (!list.every(item => item instanceof ArrayBuffer)) streams().validate(list);
}

/// Writes the value and then takes from the sender what is transferred. Streams begin to flow once `finish` has made the
/// packet of the records.
export function writePacket(value, transfer, transport, finish = records => records) {
    const list = List.from(transfer);
    validateTransferList(list);
    const { root, sharedValues } = writeTree(value, list);
    validateTransferList(list);  // getters of the value may have detached a buffer or locked a stream
    const startActions = new List();
    const transfers = list.map(item => item instanceof ArrayBuffer
        ? { kind: "buffer", bytes: takeBytes(item) } : streams().export(item, transport ?? streams().local, startActions));
    const packet = finish({ root, transferList: list.length, transfers }, sharedValues);
    for (const start of startActions) start();
    return { packet, sharedValues };
}

// --- Reading

const toBuffer = bytes => bytes instanceof ArrayBuffer ? bytes : new Uint8Array(bytes).buffer;

function setProperty(object, key, value) {
    if (key in objectPrototype) {  // which may have setters, or be frozen
        define(object, key, value, true);
    } else {
        object[key] = value;
    }
}

function readTree(root, transferred, sharedValues) {
    const objects = new SafeMap();
    const remember = (record, object) => (objects.set(record.id, object), object);

    function read(record) {
        if (typeof record !== "object" || record === null) return record;
        switch (record.type) {
            case "reference":
                if (!objects.has(record.id)) throw cloneError("Invalid reference in serialized data");
                return objects.get(record.id);
            case "number": return Number(record.value);
            case "primitive": return record.value;
            case "bigint": return BigInt(record.value);
        }
        if (typeof record.id !== "number") throw cloneError("Invalid serialized data format");
        switch (record.type) {
            case "Map": {
                const map = remember(record, new Map());
                for (const [key, value] of record.entries) setEntry(map, read(key), read(value));
                return map;
            }
            case "Set": {
                const set = remember(record, new Set());
                for (const value of record.values) addValue(set, read(value));
                return set;
            }
            case "Array": {
                const array = remember(record, new Array(record.length));
                for (let i = 0; i < record.elements.length; i++) array[i] = read(record.elements[i]);
                for (const [index, element] of record.behindHole ?? []) array[index] = read(element);
                return array;
            }
            case "Object": {
                const object = remember(record, {});
                for (const key of keys(record.properties)) setProperty(object, key, read(record.properties[key]));
                return object;
            }
            default: return remember(record, readLeaf(record));
        }
    }

    function readLeaf(record) {
        const { type, value } = record;
        switch (type) {
            case "Boolean":
            case "String": return Object(value);
            case "Number": return Object(Number(value));
            case "BigInt": return Object(BigInt(value));
            case "Date": return new Date(Number(value));
            case "TransferredStream": {
                const stream = transferred[record.transferIndex];
                if (!stream) throw cloneError("Missing transferred stream");
                return stream;
            }
            case "ArrayBuffer":
                if (!record.transfer) return toBuffer(record.bytes);
                if (!(record.transferIndex < transferred.length)) throw cloneError("Missing transferred ArrayBuffer");
                return transferred[record.transferIndex];
            case "SharedArrayBuffer":
                if (!(record.sharedIndex < sharedValues.length)) throw cloneError("Missing shared SharedArrayBuffer");
                return import.meta.native.ops.op_structured_clone_new_sab(sharedValues[record.sharedIndex]);
            case "DataView": return new DataView(read(record.buffer), record.byteOffset, record.byteLength);
            case "TypedArray":
                return new arrayTypes[record.constructor](read(record.buffer), record.byteOffset, record.length);
            case "DOMException": return new DOMException(record.message, record.name);
            case "Error": {
                const error = new (hasOwn(errorTypes, record.name) ? errorTypes[record.name] : Error)(record.message);
                define(error, "name", record.name, true);
                if (record.stack) define(error, "stack", record.stack, true);
                return error;
            }
            default: throw cloneError(`Unknown serialized type: ${type}`);
        }
    }

    return read(root);
}

export function readPacket({ root, transfers }, transferredValues, sharedValues, transport) {
    const transferred = List.from(transfers ?? []).map(descriptor => {
        switch (descriptor.kind) {
            case "localBuffer": return transferredValues[descriptor.index];
            case "buffer": return toBuffer(descriptor.bytes);
            default: return streams().import(descriptor, transport ?? streams().local);
        }
    });
    return readTree(root, transferred, sharedValues);
}

// --- What scripts see

const checkBuffer = value => {
    if (!(value instanceof ArrayBuffer)) throw new TypeError("Expected an ArrayBuffer");
    return value;
};
export const internal_transfer_array_buffer = buffer => takeBytes(checkBuffer(buffer));
export const internal_is_detached_array_buffer = buffer => isDetached(checkBuffer(buffer));

export function structuredClone(value, options = {}) {
    if (options?.transfer === undefined) {
        const copy = clonePlain(value);
        if (copy !== undefined) return copy;
    }
    const { packet, sharedValues } = writePacket(value, options?.transfer || []);
    return readPacket(packet, [], sharedValues);
}

/// The JSON text of records. It calls no toJSON methods of scripts.
function toText(data) {
    if (typeof data !== "object" || data === null) return toJSON(data);
    if (data instanceof ArrayBuffer) return `[${joinNumbers(new Uint8Array(data))}]`;
    if (isArray(data)) return `[${List.from(data).map(toText).join()}]`;
    const members = new List();
    for (const key of keys(data)) if (data[key] !== undefined) members.push(`${toJSON(key)}:${toText(data[key])}`);
    return `{${members.join()}}`;
}

const serialize = (value, transfer = [], transport = undefined) => {
    const { packet, sharedValues } = writePacket(value, transfer, transport, toText);
    return { json: packet, sharedValues };
};
export const deserialize = (payload, transferredValues = [], sharedValues = [], transport = undefined) =>
    typeof payload === "string" && payload !== ""
        ? readPacket(parseJSON(payload), transferredValues, sharedValues, transport) : undefined;
export { serialize as __quillmere_structured_serialize, deserialize as __quillmere_structured_deserialize };
