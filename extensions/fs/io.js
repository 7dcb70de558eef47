// The errors of everything that reaches the system: files, the terminal, sockets.

import { define, defineProperty, hasOwn } from "quillmere:internal/kit";

const errorClass = name => {
    class IoError extends Error {
        constructor(message, options) {
            super(message, options);
            define(this, "name", name, true);
        }
    }
    defineProperty(IoError, "name", { value: name });
    return IoError;
};
export const errors = {};
for (const name of ["AddrInUse", "AddrNotAvailable", "AlreadyExists", "BadResource", "BrokenPipe", "Busy",
    "ConnectionAborted", "ConnectionRefused", "ConnectionReset", "FilesystemLoop", "Http", "Interrupted", "InvalidData",
    "IsADirectory", "NetworkUnreachable", "NotADirectory", "NotCapable", "NotConnected", "NotFound", "NotSupported",
    "PermissionDenied", "TimedOut", "UnexpectedEof", "WouldBlock", "WriteZero"]) errors[name] = errorClass(name);

/// What to throw for a failure of a native operation, whose text begins with the error's kind: "NotFound: No such file ...".
export const ioError = error => {
    const text = error instanceof Error ? error.message : String(error);
    const end = text.indexOf(": ");
    const kind = end < 0 ? "" : text.slice(0, end), message = end < 0 ? text : text.slice(end + 2);
    if (hasOwn(errors, kind)) return new errors[kind](message);
    if (kind === "TypeError") return new TypeError(message);
    if (error instanceof Error) return error;
    return new Error(kind === "Error" ? message : text);
};

/// The same bytes as an array that covers its whole buffer: the data itself or a copy.
export const exactBytes = data => data.byteLength === data.buffer.byteLength ? data : data.slice();

/// Lets `using` close the objects of a class, once the language has that.
export const disposable = klass => {
    if (typeof Symbol.dispose !== "symbol") return;
    defineProperty(klass.prototype, Symbol.dispose,
        { value() { this.close(); }, configurable: true, writable: true, enumerable: false });
};
