// "quillmere:fs": a thin layer over fs_op and fs_op_sync, whose first argument names a native operation.

import { assign, defineProperty, freeze, load, parseJSON, toJSON } from "quillmere:internal/kit";
import { disposable, errors, ioError } from "quillmere-internal:io";

const { fs_op, fs_op_sync } = import.meta.native;

const run = async (...call) => {
    try {
        return await fs_op(...call);
    } catch (reason) {
        throw ioError(reason);
    }
};
const runSync = (...call) => {
    try {
        return fs_op_sync(...call);
    } catch (error) {
        throw ioError(error);
    }
};

// --- Arguments and answers of the native operations

const openOptions = options => {
    const modes = {
        __proto__: null,
        "r": { read: true },
        "r+": { read: true, write: true },
        "w": { write: true, create: true, truncate: true },
        "w+": { read: true, write: true, create: true, truncate: true },
        "a": { append: true, create: true },
        "a+": { read: true, append: true, create: true },
    };
    if (typeof options === "string") {
        if (!modes[options]) throw new TypeError(`Invalid open mode: ${options}`);
        options = modes[options];
    }
    return toJSON(options ?? modes.r);
};
const epochSeconds = time => time instanceof Date ? time.getTime() / 1000 : time;

const nothing = () => {};
const asGiven = answer => answer;
const toDate = milliseconds => milliseconds === null ? null : new Date(milliseconds);
const fileInfo = json => {
    const info = parseJSON(json);
    info.mtime = toDate(info.mtime);
    info.atime = toDate(info.atime);
    info.birthtime = toDate(info.birthtime);
    info.ctime = toDate(info.ctime);
    return info;
};

// --- Open files

const token = Symbol("FsFile");
const openFile = id => new FsFile(token, +id);

export class FsFile {
    #id;
    #readable;
    #writable;
    #isLost = false;  // closed, since its stream has failed

    constructor(key, id) {
        if (key !== token) throw new TypeError("FsFile cannot be constructed; use open");
        this.#id = id;
    }

    /// Reads to the start of `p`. Answers how many bytes there were; null at the end of the file.
    async read(p) { return p.length === 0 ? 0 : received(p, await run("read", this.#id, p.length)); }
    readSync(p) { return p.length === 0 ? 0 : received(p, runSync("read", this.#id, p.length)); }
    /// Answers how many bytes were written, perhaps not all.
    async write(p) { return +await run("write", this.#id, p); }
    writeSync(p) { return +runSync("write", this.#id, p); }
    /// Answers the new position.
    async seek(offset, whence) { return +await run("seek", this.#id, offset, whence); }
    seekSync(offset, whence) { return +runSync("seek", this.#id, offset, whence); }
    async stat() { return fileInfo(await run("fstat", this.#id)); }
    statSync() { return fileInfo(runSync("fstat", this.#id)); }
    async truncate(len = 0) { await run("ftruncate", this.#id, len); }
    truncateSync(len = 0) { runSync("ftruncate", this.#id, len); }
    async sync() { await run("fsync", this.#id); }
    syncSync() { runSync("fsync", this.#id); }
    async syncData() { await run("fdatasync", this.#id); }
    syncDataSync() { runSync("fdatasync", this.#id); }
    async utime(atime, mtime) { await run("futime", this.#id, epochSeconds(atime), epochSeconds(mtime)); }
    utimeSync(atime, mtime) { runSync("futime", this.#id, epochSeconds(atime), epochSeconds(mtime)); }
    close() {
        if (!this.#isLost) return runSync("close", this.#id);
        this.#isLost = false;  // is closed already; the next call fails as usual
    }
    /// Closes the file when its stream fails: many scripts leave that to the stream.
    async #orClose(work) {
        try {
            return await work;
        } catch (error) {
            try {
                this.close();
            } catch {}  // what is written may be lost; the first error tells more
            this.#isLost = true;
            throw error;
        }
    }
    async #writeAll(chunk) {
        let written = await this.write(chunk);
        while (written < chunk.length) written += await this.write(chunk.subarray(written));
    }

    get readable() {
        const { ReadableStream } = load("quillmere:internal/streams/readable");
        return this.#readable ??= new ReadableStream({
            pull: async controller => {
                const chunk = await this.#orClose(run("read", this.#id, 65536));
                if (chunk.length > 0) return controller.enqueue(chunk);
                this.close();
                controller.close();
            },
            cancel: () => this.close(),
        });
    }
    get writable() {
        const { WritableStream } = load("quillmere:internal/streams/writable");
        return this.#writable ??= new WritableStream({
            write: chunk => this.#orClose(this.#writeAll(chunk)),
            close: () => this.close(),
            abort: () => this.close(),
        });
    }
}
disposable(FsFile);

const received = (place, bytes) => {
    if (bytes.length === 0) return null;
    place.set(bytes);
    return bytes.length;
};

// --- Paths

/// Each row makes a function and its twin that ends in Sync: the native operation, what it is sent for the arguments, and
/// what is made of its answer.
const api = {};
const rows = {
    readTextFile: ["readTextFile", path => [path], asGiven],
    writeTextFile: ["writeTextFile", (path, data) => [path, data], nothing],
    readFile: ["readFile", path => [path], asGiven],
    writeFile: ["writeFile", (path, data) => [path, data], nothing],
    open: ["open", (path, options) => [path, openOptions(options)], openFile],
    create: ["open", path => [path, openOptions("w+")], openFile],
    copyFile: ["copyFile", (source, destination) => [source, destination], nothing],
    remove: ["remove", (path, options = {}) => [path, options.recursive === true], nothing],
    removeAll: ["remove", path => [path, true], nothing],
    rename: ["rename", (oldPath, newPath) => [oldPath, newPath], nothing],
    exists: ["exists", path => [path], answer => answer === "true"],
    truncate: ["truncate", (path, len = 0) => [path, len], nothing],
    chmod: ["chmod", (path, mode) => [path, mode], nothing],
    utime: ["utime", (path, atime, mtime) => [path, epochSeconds(atime), epochSeconds(mtime)], nothing],
    symlink: ["symlink", (oldpath, newpath, options) => [oldpath, newpath, options?.type ?? "file"], nothing],
    readLink: ["readLink", path => [path], asGiven],
    realPath: ["realPath", path => [path], asGiven],
    mkdir: ["mkdir", (path, options = {}) => [path, options.recursive === true, options.mode ?? ""], nothing],
    mkdirAll: ["mkdir", path => [path, true, ""], nothing],
    readDir: ["readDir", path => [path], parseJSON],
    stat: ["stat", path => [path], fileInfo],
    lstat: ["lstat", path => [path], fileInfo],
};
for (const name in rows) {
    const [operation, send, answer] = rows[name];
    const twins = {
        async [name](...given) { return answer(await run(operation, ...send(...given))); },
        [`${name}Sync`](...given) { return answer(runSync(operation, ...send(...given))); },
    };
    for (const each in twins) defineProperty(twins[each], "length", { value: send.length });
    assign(api, twins);
}
const listFolder = api.readDir;
api.readDir = async function* readDir(path) { yield* await listFolder(path); };

export const {
    readTextFile, readTextFileSync, writeTextFile, writeTextFileSync, readFile, readFileSync, writeFile, writeFileSync,
    open, openSync, create, createSync, copyFile, copyFileSync, remove, removeSync, removeAll, removeAllSync, rename,
    renameSync, exists, existsSync, truncate, truncateSync, chmod, chmodSync, utime, utimeSync, symlink, symlinkSync,
    readLink, readLinkSync, realPath, realPathSync, mkdir, mkdirSync, mkdirAll, mkdirAllSync, readDir, readDirSync, stat,
    statSync, lstat, lstatSync,
} = api;
export const SeekMode = freeze({ Start: 0, Current: 1, End: 2, 0: "Start", 1: "Current", 2: "End" });
export { errors };
