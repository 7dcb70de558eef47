// multipart/form-data (RFC 7578), written and read.

import { bytesOf, File, isBlob } from "quillmere:internal/file/blob";
import { append, entries, FormData } from "quillmere:internal/file/form_data";
import { apply, List } from "quillmere:internal/kit";

const { decodeText, fillRandom, findBytes, joinParts } = import.meta.native;

const makeBoundary = () => {
    const random = new Uint8Array(16);
    fillRandom(random);
    let boundary = "----formdata-quillmere-";
    for (let i = 0; i < random.length; i++) boundary += random[i].toString(16).padStart(2, "0");
    return boundary;
};

/// A name between quotation marks. Such marks and line breaks within it would end it, or the header.
const quote = name => `"${name.replace(/["\r\n]/g, found => found === '"' ? "%22" : found === "\r" ? "%0D" : "%0A")}"`;

/// The bytes of a form, and the boundary between its entries.
export const encodeForm = form => {
    const boundary = makeBoundary(), parts = new List();
    for (const [name, value] of apply(entries, form, [])) {
        parts.push(`--${boundary}\r\nContent-Disposition: form-data; name=${quote(name)}`);
        if (isBlob(value)) {
            const type = /^[^\r\n]+$/.test(value.type) ? value.type : "application/octet-stream";
            parts.push(`; filename=${quote(value.name || "blob")}\r\nContent-Type: ${type}\r\n\r\n`);
            parts.push(bytesOf(value));
        } else {
            parts.push(`\r\n\r\n${value}`);
        }
        parts.push("\r\n");
    }
    parts.push(`--${boundary}--\r\n`);
    return [joinParts(parts), boundary];
};

const text = bytes => decodeText(bytes, "utf-8", false, false);

/// A parameter of a Content-Disposition, such as `name`, which must not be found within `filename`.
const parameter = (disposition, name) => {
    const [, quoted, plain] = new RegExp(`(?:^|[;\\s])${name}=(?:"([^"]+)"|([^;\\s"][^;\\s]*))`).exec(disposition) ?? [];
    return (quoted ?? plain)?.replace(/%(22|0D|0A)/g, (_, code) => String.fromCharCode(`0x${code}`));
};

const addPart = (form, bytes) => {
    const end = findBytes(bytes, "\r\n\r\n", 0);
    if (end < 0) return;
    const headers = { __proto__: null };
    for (const line of text(bytes.subarray(0, end)).split(/\r?\n/)) {
        const colon = line.indexOf(":");
        if (colon >= 0) headers[line.slice(0, colon).trim().toLowerCase()] = line.slice(colon + 1).trim();
    }
    const disposition = headers["content-disposition"], content = bytes.subarray(end + 4);
    const name = disposition && parameter(disposition, "name");
    if (!name) return;
    const fileName = parameter(disposition, "filename");
    const type = headers["content-type"] ?? "application/octet-stream";
    const value = fileName ? new File([content], fileName, { __proto__: null, type }) : text(content);
    apply(append, form, [name, value]);
};

/// The form in a body. A boundary counts only at the start of a line; parts without a name are left out.
export const parseForm = (bytes, boundary) => {
    const form = new FormData(), delimiter = `\r\n--${boundary}`;
    const first = findBytes(bytes, delimiter.slice(2), 0);
    let at = first === 0 ? delimiter.length - 2 : findBytes(bytes, delimiter, 0) + delimiter.length;
    if (first < 0 || at < delimiter.length - 2) return form;
    while (bytes[at] !== 0x2D || bytes[at + 1] !== 0x2D) {
        const next = findBytes(bytes, delimiter, at);
        if (next < 0) break;
        addPart(form, bytes.subarray(at + 2, next));
        at = next + delimiter.length;
    }
    return form;
};
