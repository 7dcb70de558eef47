// What fetch delivers without a server: addresses that begin with "about:", "blob:", "data:" and "file:". Each function
// answers [content type, bytes], or undefined when there is no such thing.

import { bytesOf, isBlob } from "quillmere:internal/file/blob";
import { load } from "quillmere:internal/kit";

const { atob, decodeText, encodeText } = import.meta.native;

/// The bytes behind a text in which "%20" stands for a blank.
const decodePercent = text => {
    const bytes = encodeText(text);
    if (!text.includes("%")) return bytes;
    let length = 0;
    for (let i = 0; i < bytes.length; i++) {
        const digits = bytes[i] === 0x25 ? /^[0-9a-f]{2}/i.exec(String.fromCharCode(bytes[i + 1], bytes[i + 2])) : null;
        bytes[length++] = digits ? parseInt(digits[0], 16) : bytes[i];
        if (digits) i += 2;
    }
    return bytes.subarray(0, length);
};

const readData = url => {
    const content = url.href.slice(5).replace(/#.*$/s, ""), comma = content.indexOf(",");
    if (comma < 0) return undefined;
    let type = content.slice(0, comma).trim(), bytes = decodePercent(content.slice(comma + 1));
    if (/; *base64$/i.test(type)) {
        type = type.replace(/; *base64$/i, "").trim();
        let binary;
        try {
            binary = atob(decodeText(bytes, "utf-8", false, true));
        } catch {
            return undefined;
        }
        bytes = new Uint8Array(binary.length);
        for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i);
    }
    if (type.startsWith(";")) type = `text/plain${type}`;
    return [type || "text/plain;charset=US-ASCII", bytes];
};

const types = {
    __proto__: null,
    html: "text/html", htm: "text/html", css: "text/css", js: "text/javascript", mjs: "text/javascript",
    json: "application/json", txt: "text/plain", xml: "application/xml", png: "image/png", jpg: "image/jpeg",
    jpeg: "image/jpeg", gif: "image/gif", svg: "image/svg+xml", ico: "image/x-icon", pdf: "application/pdf",
    zip: "application/zip", wasm: "application/wasm",
};
const readFile = async url => {
    const path = decodeURIComponent(url.pathname);
    const bytes = await load("quillmere:fs").readFile(path);
    return [types[/[^.]*$/.exec(path)[0].toLowerCase()] ?? "application/octet-stream", bytes];
};

const readBlob = url => {
    const blob = globalThis.__quillmere_blob_store?.get(url.href);
    return isBlob(blob) ? [blob.type, bytesOf(blob).slice()] : undefined;
};

/// The content of an address, or a promise of it. Blobs and files can only be got by GET.
export const readLocal = (url, method) => {
    switch (url.protocol) {
        case "about:": return url.pathname === "blank" ? ["text/html;charset=utf-8", new Uint8Array(0)] : undefined;
        case "data:": return readData(url);
        case "blob:": return method === "GET" ? readBlob(url) : undefined;
        case "file:": return method === "GET" ? readFile(url) : undefined;
    }
};
