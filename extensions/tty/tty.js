// quillmere:tty: the standard streams and the terminal.

import { load } from "quillmere:internal/kit";
import { ioError } from "quillmere-internal:io";

const { ops } = import.meta.native;

const run = (operation, ...given) => {
    try {
        return ops[operation](...given);
    } catch (error) {
        throw ioError(error);
    }
};
/// The next bytes; none at the end.
const next = async most => {
    try {
        return await ops.tty_stdin_read(most);
    } catch (error) {
        throw ioError(error);
    }
};

export const stdin = {
    readLine() { return ops.tty_read_line(); },
    async read(p) {
        if (p.length === 0) return 0;
        const bytes = await next(p.length);
        if (bytes.length === 0) return null;
        p.set(bytes);
        return bytes.length;
    },
    /// A new stream each time.
    get readable() {
        const { ReadableStream } = load("quillmere:internal/streams/readable");
        let cancelled = false;
        return new ReadableStream({
            __proto__: null,
            async pull(controller) {
                const bytes = cancelled ? "" : await next(4096);
                if (cancelled) return;
                bytes.length === 0 ? controller.close() : controller.enqueue(bytes);
            },
            cancel() {
                cancelled = true;
                ops.tty_stdin_cancel();
            },
        });
    },
    setRaw(mode, options = {}) { run("tty_set_raw", mode, options.cbreak === true); },
    isTerminal() { return ops.tty_is_terminal(0); },
};

export const stdout = {
    write(message) { ops.tty_write_bytes(1, message); },
    writeLine(message) { stdout.write(`${message}\n`); },
    writeSync(p) { return ops.tty_write_bytes(1, p); },
    isTerminal() { return ops.tty_is_terminal(1); },
};

export const stderr = {
    writeSync(p) { return ops.tty_write_bytes(2, p); },
    isTerminal() { return ops.tty_is_terminal(2); },
};

export const consoleSize = () => {
    const [columns, rows] = run("tty_console_size").split(",");
    return { columns: Number(columns), rows: Number(rows) };
};
