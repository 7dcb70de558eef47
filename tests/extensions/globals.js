// How the web's globals look from outside: own members in order, with their length when they are methods, "get" and "set"
// when they are accessors; E: enumerable, R: read-only, F: can't be configured.
const shown = key => typeof key === "symbol" ? `[${key.description}]` : key;
const describe = (object, key) => {
    const { value, get, set, writable, enumerable, configurable } = Object.getOwnPropertyDescriptor(object, key);
    const isMethod = typeof value === "function" && !value.prototype;
    const kind = get || set ? `${get ? "get " : ""}${set ? "set " : ""}` : "";
    const attributes = (enumerable ? "E" : "") + (kind || writable ? "" : "R") + (configurable ? "" : "F");
    return `${kind}${shown(key)}${isMethod ? `(${value.length})` : ""}${typeof value === "string" ? `="${value}"` : ""}${attributes && ` ${attributes}`}`;
};
const members = object => Reflect.ownKeys(object).map(key => describe(object, key)).join(", ");

const names = `
    AbortController AbortSignal BatteryManager Blob ByteLengthQueuingStrategy CloseEvent CompressionStream CountQueuingStrategy
    DOMException DecompressionStream ErrorEvent Event EventTarget File FormData Lock LockManager MessageEvent ProgressEvent
    PromiseRejectionEvent ReadableByteStreamController ReadableStream ReadableStreamBYOBReader ReadableStreamBYOBRequest
    ReadableStreamDefaultController ReadableStreamDefaultReader TextDecoder TextDecoderStream TextEncoder TextEncoderStream
    TransformStream TransformStreamDefaultController URL URLPattern URLSearchParams WritableStream
    WritableStreamDefaultController WritableStreamDefaultWriter alert clientInformation confirm console navigator performance
    prompt queueMicrotask structuredClone CryptoKey crypto`.trim().split(/\s+/);

for (const name of names) {
    if (!(name in globalThis)) continue;
    const value = globalThis[name];
    const parent = Object.getPrototypeOf(value);
    const inherits = typeof value === "function" && parent !== Function.prototype ? ` extends ${parent.name}` : "";
    console.log(`${describe(globalThis, name)}${inherits}: ${members(value)}`);
    const inner = typeof value === "function" ? value.prototype : parent !== Object.prototype && parent;
    if (inner) console.log(`    ${members(inner)}`);
}
