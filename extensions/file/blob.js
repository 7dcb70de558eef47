// Blob and File, after the File API. The bytes belong to the object; slices share them. Nobody else may get hold of the array
// itself: whatever scripts receive is a copy.

import {
    call, defineClass, dictionary, isObject, List, load, receiver, requireArguments, toText,
} from "quillmere:internal/kit";

const { decodeText, joinParts, storeBlob } = import.meta.native;

let bytesOf, findBytes;
/// The Uint8Array of a blob: read it, never hand it on.
export { bytesOf };
export const isBlob = value => isObject(value) && findBytes(value) !== undefined;

/// What native code joins to the bytes of a new blob: texts, buffers and views. `grows`: the first part is another blob.
const readParts = parts => {
    const items = new List();
    let grows = false;
    if (parts === undefined) return { items, grows };
    if (!isObject(parts)) throw new TypeError("Failed to construct 'Blob': The parts are no sequence");
    for (const part of parts) {
        const isBuffer = ArrayBuffer.isView(part) || part instanceof ArrayBuffer;
        if (items.length === 0) grows = isBlob(part);
        items.push(isBlob(part) ? bytesOf(part) : isBuffer ? part : toText(part));
    }
    return { items, grows };
};

/// Printable ASCII in lower case; anything else is no type.
const readType = type => {
    type = type ? toText(type) : "";
    return /^[ -~]*$/.test(type) ? type.toLowerCase() : "";
};

/// A bound of a slice as a position.
const toPosition = (bound, size) => {
    bound = Math.trunc(bound) || 0;
    return bound < 0 ? Math.max(size + bound, 0) : Math.min(bound, size);
};

/// Handed to the constructor instead of parts: bytes that no script can reach.
class Shared {
    constructor(bytes, type) {
        this.bytes = bytes;
        this.type = type;
    }
}

export class Blob {
    #bytes;
    #type;
    #id;
    static {
        findBytes = self => #bytes in self ? self.#bytes : undefined;
        bytesOf = receiver(findBytes);
    }

    constructor(blobParts = undefined, options = undefined) {
        if (blobParts instanceof Shared) {
            this.#bytes = blobParts.bytes;
            this.#type = blobParts.type;
        } else {
            const { items, grows } = readParts(blobParts);
            this.#type = readType(dictionary(options).type);
            this.#bytes = joinParts(items, grows);
        }
    }

    get size() { return bytesOf(this).length; }
    get type() { return bytesOf(this) && this.#type; }

    slice(start = undefined, end = undefined, contentType = undefined) {
        const bytes = bytesOf(this), size = bytes.length;
        const from = toPosition(+(start ?? 0), size), type = toText(contentType ?? "");
        const to = toPosition(+(end ?? size), size);
        return new Blob(new Shared(bytes.subarray(from, Math.max(from, to)), type));
    }

    /// Delivers all bytes in one chunk.
    stream() {
        const { ReadableStream } = load("quillmere:internal/streams/readable"), bytes = bytesOf(this);
        return new ReadableStream({
            __proto__: null,
            start(controller) {
                controller.enqueue(bytes.slice());
                controller.close();
            },
        });
    }
    arrayBuffer() { return call(() => bytesOf(this).slice().buffer); }
    text() { return call(() => decodeText(bytesOf(this), "utf-8", false, true)); }

    /// The id by which the internal_blob_ operations know the blob.
    get _blobId() { return this.#id ??= storeBlob(bytesOf(this), this.#type); }
}
defineClass(Blob);

export class File extends Blob {
    #name;
    #lastModified;

    constructor(fileBits, fileName, options = undefined) {
        requireArguments(arguments.length, 2, "Failed to construct 'File'");
        super(fileBits, options);
        this.#name = toText(fileName);
        const { lastModified } = dictionary(options);
        this.#lastModified = Math.trunc(lastModified ?? Date.now()) || 0;
    }

    get name() { return this.#name; }
    get lastModified() { return this.#lastModified; }
    get lastModifiedDate() { return new Date(this.#lastModified); }
}
defineClass(File);
