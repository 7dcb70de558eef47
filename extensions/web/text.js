// TextEncoder and TextDecoder.

const { internal_text_encode, internal_text_decode, internal_text_encode_into } = __quillmere__;

const toBytes = text => (text === "" ? new Uint8Array() : Uint8Array.from(text.split(","), Number));

class TextEncoder {
  get encoding() { return "utf-8"; }
  encode(input = "") { return toBytes(internal_text_encode(input)); }
  encodeInto(source, destination) {
    if (!(destination instanceof Uint8Array)) throw new TypeError("Destination must be a Uint8Array");
    const [bytes, read, written] = internal_text_encode_into(source, "", destination.length).split(":");
    destination.set(toBytes(bytes).subarray(0, written));
    return { read: Number(read), written: Number(written) };
  }
}

const labels = new Set(["utf-8", "utf8", "utf-16le", "utf-16", "utf-16be", "iso-8859-1", "latin1", "windows-1252"]);

/// The bytes of whatever holds bytes; none for anything else.
const bytesOf = input => {
  if (input === undefined || input === null || typeof input !== "object") return new Uint8Array();
  if (input instanceof Uint8Array) return input;
  if (input instanceof ArrayBuffer || input instanceof SharedArrayBuffer) return new Uint8Array(input);
  if (ArrayBuffer.isView(input)) return new Uint8Array(input.buffer, input.byteOffset, input.byteLength);
  return Uint8Array.from({ length: Number(input.length) || 0 }, (_, i) => input[i]);
};

class TextDecoder {
  #encoding;
  #fatal;
  #ignoreBOM;
  #waiting = []; // bytes of a character that a `stream` call cut

  constructor(encoding = "utf-8", options = {}) {
    const label = encoding.toLowerCase().replaceAll("_", "-");
    if (!labels.has(label)) throw new RangeError(`The encoding '${encoding}' is not supported`);
    this.#encoding = label;
    this.#fatal = options?.fatal === true;
    this.#ignoreBOM = options?.ignoreBOM === true;
  }

  get encoding() { return this.#encoding; }
  get fatal() { return this.#fatal; }
  get ignoreBOM() { return this.#ignoreBOM; }

  decode(input, options) {
    let bytes = bytesOf(input);
    if (this.#waiting.length > 0) bytes = Uint8Array.from([...this.#waiting, ...bytes]);
    this.#waiting = [];
    if (options?.stream) {
      const cut = bytes.length - this.#unfinished(bytes);
      this.#waiting = [...bytes.subarray(cut)];
      bytes = bytes.subarray(0, cut);
    }
    if (!this.#ignoreBOM) bytes = this.#withoutMark(bytes);
    return internal_text_decode(bytes.join(), this.#encoding, this.#fatal);
  }

  #withoutMark(bytes) {
    const marks = { "utf-8": [0xef, 0xbb, 0xbf], utf8: [0xef, 0xbb, 0xbf], "utf-16": [0xff, 0xfe], "utf-16le": [0xff, 0xfe], "utf-16be": [0xfe, 0xff] };
    const mark = marks[this.#encoding];
    return mark && mark.every((byte, i) => bytes[i] === byte) ? bytes.subarray(mark.length) : bytes;
  }

  /// How many bytes at the end begin a character that isn't complete.
  #unfinished(bytes) {
    const { length } = bytes;
    if (this.#encoding.startsWith("utf-16")) {
      const odd = length % 2;
      const high = this.#encoding === "utf-16be" ? bytes[length - odd - 2] : bytes[length - odd - 1];
      return high >= 0xd8 && high < 0xdc ? odd + 2 : odd;
    }
    if (!this.#encoding.startsWith("utf")) return 0;
    for (let back = 1; back <= Math.min(3, length); back++) {
      const byte = bytes[length - back];
      if (byte < 0x80) return 0;
      if (byte >= 0xc0) return back < (byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2) ? back : 0;
    }
    return 0;
  }
}

globalThis.TextEncoder = TextEncoder;
globalThis.TextDecoder = TextDecoder;
