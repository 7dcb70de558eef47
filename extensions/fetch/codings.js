// What the headers of an answer say of the bytes on the wire: how these are coded, and how many there are.

import { getHeader, lowerName } from "quillmere:internal/fetch/headers";
import { append, List } from "quillmere:internal/kit";

const { httpDecode } = import.meta.native;

/// The codings of a body, the last one applied at the end. "identity" is none.
export const codingsOf = list => {
    const codings = new List(), named = getHeader(list, "content-encoding");
    if (named === null) return codings;
    for (const item of named.split(",")) {
        const name = item.trim().toLowerCase();
        if (name && name !== "identity") codings.push(name);
    }
    return codings;
};
export const canStream = coding => coding === "gzip" || coding === "x-gzip" || coding === "br" || coding === "zstd";
export const isKnown = coding => canStream(coding) || coding === "deflate";

export const decodeError = cause => new Error("Failed to decode Content-Encoding", { cause });
export const decodeAll = (bytes, codings) => {
    if (codings.length > 4) throw decodeError("too many codings");
    for (let i = codings.length - 1; i >= 0 && bytes.length; i--) {
        try {
            bytes = httpDecode(bytes, codings[i]);
        } catch (cause) {
            throw decodeError(cause);
        }
    }
    return bytes;
};

export const isChunked = list => /(^|,)\s*chunked\s*(,|$)/i.test(getHeader(list, "transfer-encoding"));
/// The headers of a body that was decoded, or came in chunks: with its length, if that is known.
export const headersOfBody = (list, wasDecoded, length) => {
    const kept = [];
    let told = length === undefined;
    for (const [name, value] of List.from(list)) {
        const lowered = lowerName(name);
        if (lowered === "content-length") {
            if (!told) append(kept, ["Content-Length", `${length}`]);
            told = true;
        } else if (lowered === "transfer-encoding" && length !== undefined) {
            const left = value.replace(/(^|,)\s*chunked\s*(?=,|$)/gi, "").replace(/^\s*,\s*/, "");
            if (left) append(kept, [name, left]);
        } else if (lowered !== "content-encoding" || !wasDecoded) {
            append(kept, [name, value]);
        }
    }
    if (!told) append(kept, ["Content-Length", `${length}`]);
    return kept;
};
