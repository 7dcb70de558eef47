// Streams that encode, decode, compress and decompress. All but the text encoder hand their chunks to native codecs.

import { defineClass, dictionary, getterOf, List, NativeParts } from "quillmere:internal/kit";
import { streamReceiver } from "quillmere:internal/streams/common";
import { TransformStream } from "quillmere:internal/streams/transform";

const { encodeText, makeCodec, ops, runCodec } = import.meta.native;

const toText = value => {
    if (typeof value === "symbol") throw new TypeError("Cannot convert a Symbol to a string");
    return `${value}`;
};

// --- Input

const typeOfArray = getterOf("typed_array_prototype", Symbol.toStringTag);
const bufferOfArray = getterOf("typed_array_prototype", "buffer");
const bufferOfDataView = getterOf("data_view_prototype", "buffer");

/// Throws for a chunk that has no bytes.
const checkInput = (chunk, allowShared) => {
    const isBuffer = chunk instanceof ArrayBuffer || chunk instanceof SharedArrayBuffer;
    const buffer = isBuffer ? chunk : typeOfArray(chunk) ? bufferOfArray(chunk) : bufferOfDataView(chunk);
    if (!allowShared && buffer instanceof SharedArrayBuffer) throw new TypeError("Shared buffers are not allowed");
    return chunk;
};

// --- Codecs

const collectedCodecs = new NativeParts(id => ops.internal_stream_codec_release(id));

const codecTransform = (kind, format, fatal = false, ignoreBOM = false) => {
    const isText = kind === "decode";
    const handle = { id: 0 };  // a codec may take much memory, so it is made for the first chunk
    const make = () => {
        handle.id = makeCodec(kind, format, fatal, ignoreBOM);
        collectedCodecs.register(handle, handle.id, handle);
    };
    const release = () => {
        if (handle.id === 0) return;
        ops.internal_stream_codec_release(handle.id);
        handle.id = 0;
        collectedCodecs.unregister(handle);
    };
    const process = (takeInput, finish, controller) => {
        let goesOn = false;
        if (handle.id === 0) make();
        try {
            const [output, invalid] = runCodec(handle.id, takeInput(), finish);
            if (output.length) controller.enqueue(output);
            if (invalid) throw new TypeError(isText ? "Invalid encoded data" : "Invalid compressed data");
            goesOn = !finish;
        } finally {
            if (!goesOn) release();
        }
    };
    return new TransformStream({
        __proto__: null,
        transform: (chunk, controller) => process(() => checkInput(chunk, isText), false, controller),
        flush: controller => process(() => undefined, true, controller),
        cancel: release,
    });
};

// --- Classes

const formats = List.from(["gzip", "deflate", "deflate-raw", "brotli"]);
const compressionTransform = (kind, parameters) => {
    if (parameters.length === 0) throw new TypeError("Compression format is required");
    const format = toText(parameters[0]);
    if (!formats.includes(format)) throw new TypeError("Unsupported compression format");
    return codecTransform(kind, format);
};

export class CompressionStream {
    #transform;
    static #of = streamReceiver(self => #transform in self && self.#transform);
    constructor(format) { this.#transform = compressionTransform("compress", arguments); }
    get readable() { return CompressionStream.#of(this).readable; }
    get writable() { return CompressionStream.#of(this).writable; }
}

export class DecompressionStream {
    #transform;
    static #of = streamReceiver(self => #transform in self && self.#transform);
    constructor(format) { this.#transform = compressionTransform("decompress", arguments); }
    get readable() { return DecompressionStream.#of(this).readable; }
    get writable() { return DecompressionStream.#of(this).writable; }
}

export class TextDecoderStream {
    #decoder;
    static #of = streamReceiver(self => #decoder in self && self.#decoder);
    constructor(label = "utf-8", options = undefined) {
        label = toText(label);
        const { fatal, ignoreBOM } = dictionary(options);
        const decoder = { fatal: Boolean(fatal), ignoreBOM: Boolean(ignoreBOM) };
        decoder.encoding = ops.internal_stream_encoding(label);
        decoder.transform = codecTransform("decode", decoder.encoding, decoder.fatal, decoder.ignoreBOM);
        this.#decoder = decoder;
    }
    get encoding() { return TextDecoderStream.#of(this).encoding; }
    get fatal() { return TextDecoderStream.#of(this).fatal; }
    get ignoreBOM() { return TextDecoderStream.#of(this).ignoreBOM; }
    get readable() { return TextDecoderStream.#of(this).transform.readable; }
    get writable() { return TextDecoderStream.#of(this).transform.writable; }
}

const isHighSurrogate = unit => unit >= 0xD800 && unit < 0xDC00;

export class TextEncoderStream {
    #transform;
    static #of = streamReceiver(self => #transform in self && self.#transform);
    constructor() {
        let waiting = "";  // half of a surrogate pair, whose other half may come with the next chunk
        this.#transform = new TransformStream({
            __proto__: null,
            transform(chunk, controller) {
                let text = waiting + toText(chunk);
                waiting = isHighSurrogate(text.charCodeAt(text.length - 1)) ? text[text.length - 1] : "";
                if (waiting) text = text.slice(0, -1);
                if (text) controller.enqueue(encodeText(text));
            },
            flush(controller) {
                if (waiting) controller.enqueue(encodeText(waiting));
            },
        });
    }
    get encoding() { return TextEncoderStream.#of(this) && "utf-8"; }
    get readable() { return TextEncoderStream.#of(this).readable; }
    get writable() { return TextEncoderStream.#of(this).writable; }
}

for (const Class of [CompressionStream, DecompressionStream, TextEncoderStream, TextDecoderStream]) defineClass(Class);
