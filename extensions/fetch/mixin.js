// How requests and responses give their bodies to scripts.

import { isDisturbed, spend, staticSource, textBody } from "quillmere:internal/fetch/body";
import { call, defineClass, given, load, parseJSON, receiver, resolved, upon } from "quillmere:internal/kit";
import { URLSearchParams } from "quillmere:internal/url";

const { decodeText } = import.meta.native;

const fail = reason => { throw reason; };
const consumed = (body, convert) => upon(body.consume(), convert, fail);
const toText = bytes => decodeText(bytes, "utf-8", false, false);

export const consumeBytes = body => body.consume();
export const consumeArrayBuffer = body => consumed(body, bytes =>
    bytes.length === bytes.buffer.byteLength ? bytes.buffer : bytes.slice().buffer);
const toBlob = (parts, type) => {
    const { Blob } = load("quillmere:internal/file/blob");
    return new Blob(parts, { __proto__: null, type: type ?? "" });
};
export const consumeBlob = (body, type) => consumed(body, bytes => toBlob([bytes], type));
/// A text as if it had been encoded and decoded.
const asRead = text => (text.charCodeAt(0) === 0xFEFF ? text.slice(1) : text).toWellFormed();
export const consumeText = body => {
    const source = staticSource(body);
    if (source === undefined) return consumed(body, toText);
    spend(body);
    return resolved(typeof source === "string" ? asRead(source) : toText(source));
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
        return load("quillmere:internal/fetch/multipart").parseForm(bytes, boundary);
    }
    if (!lowered.includes("application/x-www-form-urlencoded")) {
        throw new TypeError("FormData can only be parsed from multipart/form-data or application/x-www-form-urlencoded");
    }
    const { FormData } = load("quillmere:internal/file/form_data"), form = new FormData();
    for (const [name, value] of new URLSearchParams(toText(bytes))) form.append(name, value);
    return form;
});

export const BODY_SYMBOL = Symbol("body"), CONTENT_TYPE_SYMBOL = Symbol("contentType");
export const STREAMING_UPLOAD_SYMBOL = Symbol("streamingUpload");

let stateOf;
/// The InnerBody of a state. That of a text is made when somebody asks for it.
const bodyOf = state => {
    if (typeof state.body === "string") {
        state.body = textBody(state.body);
        if (state.taken) spend(state.body);
    }
    return state.body;
};
const isUsed = ({ body, taken }) =>
    taken || body !== null && typeof body !== "string" && (body.unusable() || isDisturbed(body));

/// Takes the body of a state, to read all of it: null, a text or an InnerBody.
export const takeBody = state => {
    const { body } = state;
    if (body === null) return null;
    if (state.taken) throw new TypeError("Body has already been consumed");
    if (isUsed(state)) throw new TypeError("Body is unusable");
    state.taken = true;
    return body;
};
const take = state => {
    const body = bodyOf(state);
    takeBody(state);
    return body;
};
/// A promise of what `convert` makes of the whole body, or of `nothing()` if there is none.
const read = (message, convert, nothing) => call(() => {
    const state = stateOf(message);
    return state.body === null ? nothing() : convert(take(state));
});

/// What Request and Response have in common.
export class BodyMixin {
    /// `body`: null, an InnerBody, or a text whose InnerBody nobody has asked for; `taken`: whether somebody reads all of
    /// it. Requests and responses add what they keep themselves.
    #state;
    static { stateOf = receiver(self => #state in self && self.#state); }

    constructor(body = null, contentType = null) {
        this.#state = body === given ? contentType : { body, taken: false, contentType: contentType || null };
    }

    get [BODY_SYMBOL]() { return bodyOf(stateOf(this)); }
    set [BODY_SYMBOL](body) { stateOf(this).body = body; }
    get [CONTENT_TYPE_SYMBOL]() { return stateOf(this).contentType; }
    set [CONTENT_TYPE_SYMBOL](type) { stateOf(this).contentType = type || null; }

    get body() { return bodyOf(stateOf(this))?.stream ?? null; }
    get bodyUsed() { return isUsed(stateOf(this)); }

    isNullBody() { return stateOf(this).body === null; }
    getBody() {
        const state = stateOf(this);
        if (state.body === null) throw new TypeError("Body is null");
        return take(state);
    }

    arrayBuffer() { return read(this, consumeArrayBuffer, () => new ArrayBuffer(0)); }
    blob() {
        return read(this, body => consumeBlob(body, this[CONTENT_TYPE_SYMBOL]), () => toBlob([], this[CONTENT_TYPE_SYMBOL]));
    }
    bytes() { return read(this, consumeBytes, () => new Uint8Array(0)); }
    formData() {
        return read(this, body => consumeFormData(body, this[CONTENT_TYPE_SYMBOL]), () => {
            throw new TypeError("Could not parse content as FormData");
        });
    }
    json() { return read(this, consumeJson, () => parseJSON("")); }
    text() { return read(this, consumeText, () => ""); }
}
defineClass(BodyMixin);
