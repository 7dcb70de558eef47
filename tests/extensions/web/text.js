// TextEncoder and TextDecoder.
import { check } from "../fixtures/check.js";

const encoder = new TextEncoder();
check(() => String(encoder.encode("a\u20AC\u{1F600}\uD800")), "97,226,130,172,240,159,152,128,239,191,189");
check(() => String(encoder.encode().length), String(0));
for (const [text, size, wanted] of [
    ["a\u00E9", 2, "1 1 97,9"], ["\u{1F600}x", 5, "3 5 240,159,152,128,120"], ["\uD800", 3, "1 3 239,191,189"],
]) {
    const place = new Uint8Array(size).fill(9), { read, written } = encoder.encodeInto(text, place);
    check(() => String(`${read} ${written} ${place}`), String(wanted));
}

const decode = (bytes, ...options) => JSON.stringify(new TextDecoder(...options).decode(new Uint8Array(bytes)));
const mark = [0xEF, 0xBB, 0xBF, 0x61];
for (const [found, wanted] of [
    [decode(mark), '"a"'], [decode(mark, "UTF_8", { ignoreBOM: true }), '"\uFEFFa"'], [decode(mark, "utf8"), '"a"'],
    [decode([0xFF, 0xFE, 0x61, 0], "utf-16"), '"a"'], [decode([0, 0x61, 0x62], "utf-16be"), '"a\uFFFD"'],
    [decode([0x80], "latin1"), '"\u20AC"'], [decode([0xE2, 0x82]), '"\uFFFD"'], [decode([0xFF, 0x61]), '"\uFFFDa"'],
]) check(() => String(found), String(wanted));
check(() => String(new TextDecoder().decode(new Uint16Array([0x6261, 0x6463]).subarray(1))), "cd");
check(() => String(new TextDecoder().decode([104, 105 + 256])), "hi");
check(() => String(new TextDecoder("LATIN1").encoding), "latin1");
check(() => new TextDecoder("Klingon"), "RangeError: The encoding 'Klingon' is not supported");
for (const [label, name] of [["utf8", "UTF-8"], ["utf-16", "UTF-16LE"], ["utf-16be", "UTF-16BE"]]) {
    const fatal = new TextDecoder(label, { fatal: true }), bytes = new Uint8Array([0xFF]);
    check(() => fatal.decode(bytes), `TypeError: The encoded data was not valid ${name}`);
    fatal.decode(bytes.subarray(1), { stream: true });
    check(() => fatal.decode(bytes), `TypeError: The encoded data was not valid ${name}`);
}

// What is invalid ends the text.
const strict = new TextDecoder("utf-8", { fatal: true });
check(() => strict.decode(new Uint8Array([0xFF]), { stream: true }), "TypeError: The encoded data was not valid UTF-8");
check(() => strict.decode(new Uint8Array([0x61])), "a");

// Pieces that end within characters; a mark counts only at the start of the whole.
const pieces = new TextDecoder(), whole = encoder.encode("\uFEFF\u20AC\uFEFF\u{1F600}");
let text = "";
for (const byte of whole) text += pieces.decode(new Uint8Array([byte]), { stream: true });
check(() => String(text + pieces.decode()), "\u20AC\uFEFF\u{1F600}");
check(() => String(pieces.decode(whole.subarray(0, 6))), "\u20AC");

check(() => String(__quillmere__.internal_text_encode("\u20AC")), "226,130,172");
check(() => String(__quillmere__.internal_text_decode(" +104,x,105,256,1e1", "UTF_8")), "hi");
check(() => String(__quillmere__.internal_text_encode_into("ab\u20AC", "1,2", 4)), "97,98,0,0:2:2");
