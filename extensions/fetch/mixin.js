// How requests and responses give their bodies to scripts.

import { Blob } from "quillmere:internal/file/blob";
import { FormData } from "quillmere:internal/file/form_data";
import { isDisturbed, spend, staticSource } from "quillmere:internal/fetch/body";
import { parseForm } from "quillmere:internal/fetch/multipart";
import { call, defineClass, parseJSON, receiver, resolved, upon } from "quillmere:internal/kit";
import { URLSearchParams } from "quillmere:internal/url";

const { decodeText } = import.meta.native;

const fail = reason => { throw reason; };
const consumed = (body, convert) => upon(body.consume(), convert, fail);
const toText = bytes => decodeText(bytes, "utf-8", false, false);

export const consumeBytes = body => body.consume();
export const consumeArrayBuffer = body => consumed(body, bytes =>
    bytes.length === bytes.buffer.byteLength ? bytes.buffer : bytes.slice().buffer);
const toBlob = (parts, type) => new Blob(parts, { __proto__: null, type: type ?? "" });
export const consumeBlob = (body, type) => consumed(body, bytes => toBlob([bytes], type));
export const consumeText = body => {
    const source = staticSource(body);
    if (typeof source !== "string") return consumed(body, toText);
    spend(body);
    // As if it had been encoded and decoded.
    return resolved((source.charCodeAt(0) === 0xFEFF ? source.slice(1) : source).toWellFormed());
};
export const consumeJson = body => upon(consumeText(body), parseJSON, fail);

const boundaryOf = type => {
    const [, quoted, plain] = /boundary=(?:"([^"]+)"|([^;]*))/.exec(type) ?? [];
    return quoted ?? plain;
};
export const consumeFormData = (body, type) => consumed(body, bytes => {
    if (!type) throw new TypeError("Missing Content-Type for FormData");
    const lowered = type.toLowerCase();
    if (lowered.includes("multipart/form-data")) {
        const boundary = boundaryOf(type);
        if (!boundary) throw new TypeError("Missing boundary in multipart/form-data");
        return parseForm(bytes, boundary);
    }
    if (!lowered.includes("application/x-www-form-urlencoded")) {
        throw new TypeError("FormData can only be parsed from multipart/form-data or application/x-www-form-urlencoded");
    }
    const form = new FormData();
    for (const [name, value] of new URLSearchParams(toText(bytes))) form.append(name, value);
    return form;
});

export const BODY_SYMBOL = Symbol("body"), CONTENT_TYPE_SYMBOL = Symbol("contentType");
export const STREAMING_UPLOAD_SYMBOL = Symbol("streamingUpload");

let stateOf;
/// The body for a reader that takes all of it.
const take = state => {
    if (state.body === null) throw new TypeError("Body is null");
    if (state.taken) throw new TypeError("Body has already been consumed");
    if (state.body.unusable() || isDisturbed(state.body)) throw new TypeError("Body is unusable");
    state.taken = true;
    return state.body;
};

/// The body of a request or response for a server or client, which will read it; null when there is none.
export const takeBody = message => {
    const state = stateOf(message);
    return state.body && take(state);
};

/// What Request and Response have in common.
export class BodyMixin {
    #state;
    static { stateOf = receiver(self => #state in self && self.#state); }

    constructor(body = null, contentType = null) { this.#state = { body, contentType: contentType || null, taken: false }; }

    get [BODY_SYMBOL]() { return stateOf(this).body; }
    set [BODY_SYMBOL](body) { stateOf(this).body = body; }
    get [CONTENT_TYPE_SYMBOL]() { return stateOf(this).contentType; }
    set [CONTENT_TYPE_SYMBOL](type) { stateOf(this).contentType = type || null; }

    get body() { return stateOf(this).body?.stream ?? null; }
    get bodyUsed() {
        const { body, taken } = stateOf(this);
        return taken || body !== null && (body.unusable() || isDisturbed(body));
    }

    arrayBuffer() {
        return call(() => stateOf(this).body ? consumeArrayBuffer(take(stateOf(this))) : new ArrayBuffer(0));
    }
    blob() {
        return call(() => {
            const type = this[CONTENT_TYPE_SYMBOL];
            return stateOf(this).body ? consumeBlob(take(stateOf(this)), type) : toBlob([], type);
        });
    }
    bytes() { return call(() => stateOf(this).body ? consumeBytes(take(stateOf(this))) : new Uint8Array(0)); }
    formData() {
        return call(() => {
            if (!stateOf(this).body) throw new TypeError("Could not parse content as FormData");
            return consumeFormData(take(stateOf(this)), this[CONTENT_TYPE_SYMBOL]);
        });
    }
    json() { return call(() => stateOf(this).body ? consumeJson(take(stateOf(this))) : parseJSON("")); }
    text() { return call(() => stateOf(this).body ? consumeText(take(stateOf(this))) : ""); }
}
defineClass(BodyMixin);
