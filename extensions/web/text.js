// TextEncoder and TextDecoder.

import { defineClass, NativeParts } from "quillmere:internal/kit";

const { encodeText, encodeTextInto, decodeText, makeCodec, runCodec } = import.meta.native;

export class TextEncoder {
    encoding = "utf-8";
    encode(input = "") { return encodeText(input); }
    encodeInto(source, destination) {
        if (!(destination instanceof Uint8Array)) throw new TypeError("Destination must be a Uint8Array");
        return encodeTextInto(source, destination);
    }
}

/// The names of the encodings, as errors show them, by label.
const encodings = {
    __proto__: null,
    "utf-8": "UTF-8", "utf8": "UTF-8", "utf-16le": "UTF-16LE", "utf-16": "UTF-16LE", "utf-16be": "UTF-16BE",
    "iso-8859-1": "WINDOWS-1252", "latin1": "WINDOWS-1252", "windows-1252": "WINDOWS-1252",
};

const isBuffer = value =>
    ArrayBuffer.isView(value) || value instanceof ArrayBuffer || value instanceof SharedArrayBuffer;
/// The input as something that native code reads: other objects are read like arrays. Primitives have no bytes.
const toBytes = input => typeof input !== "object" || input === null || isBuffer(input) ? input
    : Uint8Array.from({ length: Number(input.length) || 0 }, (_, i) => input[i]);

const collectedDecoders = new NativeParts(codec => import.meta.native.ops.internal_stream_codec_release(codec));

export class TextDecoder {
    #encoding;
    #fatal;
    #ignoreBOM;
    #codec = 0;  // decodes a text that comes in pieces

    constructor(encoding = "utf-8", options = {}) {
        const label = encoding.toLowerCase().replaceAll("_", "-");
        if (!(label in encodings)) throw new RangeError(`The encoding '${encoding}' is not supported`);
        this.#encoding = label;
        this.#fatal = options?.fatal === true;
        this.#ignoreBOM = options?.ignoreBOM === true;
    }

    get encoding() { return this.#encoding; }
    get fatal() { return this.#fatal; }
    get ignoreBOM() { return this.#ignoreBOM; }

    decode(input, options) {
        const bytes = toBytes(input), goesOn = Boolean(options?.stream);
        if (!goesOn && !this.#codec) return decodeText(bytes, this.#encoding, this.#fatal, this.#ignoreBOM);
        if (!this.#codec) {
            this.#codec = makeCodec("decode", this.#encoding, this.#fatal, this.#ignoreBOM);
            collectedDecoders.register(this, this.#codec, this);
        }
        const [text, invalid] = runCodec(this.#codec, bytes, !goesOn);
        if (invalid || !goesOn) {
            this.#codec = 0;
            collectedDecoders.unregister(this);
        }
        if (invalid) throw new TypeError(`The encoded data was not valid ${encodings[this.#encoding]}`);
        return text;
    }
}

defineClass(TextEncoder);
defineClass(TextDecoder);
