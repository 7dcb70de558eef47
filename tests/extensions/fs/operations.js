// The native operations: what they answer, and which of several faults they tell. @ stands for the test's folder.

import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";

const { fs_op, fs_op_sync } = __quillmere__;
const bytes = new Uint8Array([97, 98, 99]);
const read = '{"read":true}';
const missing = "NotFound: No such file or directory (os error 2)";

const calls = [
    // Texts and bytes
    [["writeTextFile", "@/a", "grüße\n"], ""],
    [["readTextFile", "@/a"], "grüße\n"],
    [["writeTextFile", "@/a", bytes], "!TypeError: writeTextFile expects a string"],
    [["readTextFile", "@/a"], "grüße\n"],
    [["writeTextFile", "@/a", "x\uD800y"], ""],
    [["readTextFile", "@/a"], "x\uFFFDy"],
    [["writeTextFile", "@/a"], ""],
    [["readFile", "@/a"], new Uint8Array()],
    [["writeFile", "@/a", new Uint8Array([1, 97, 98, 99, 2]).subarray(1, 4)], ""],
    [["readFile", "@/a"], bytes],
    [["writeFile", "@/a", new Int8Array(2)], "!TypeError: writeFile expects a Uint8Array"],
    [["writeFile", "@/bad", new Uint8Array([0xFF])], ""],
    [["readTextFile", "@/bad"], "!InvalidData: stream did not contain valid UTF-8, readtextfile '@/bad'"],
    [["readFile", "@/no"], `!${missing}, readfile '@/no'`],
    [["readFile", "@"], "!IsADirectory: Is a directory (os error 21), readfile '@'"],
    [["ReadFile", "@/a"], "!TypeError: unknown filesystem operation 'ReadFile'"],
    [[], "!TypeError: unknown filesystem operation ''"],
    // What stands behind a NUL is no part of a path
    [["readFile", "@/a\0.png"], "!Error: Invalid argument (os error 22), readfile '@/a\0.png'"],
    [["exists", "@/a\0"], "false"],
    [["exists", "@/a"], "true"],
    // Copies, moves, links
    [["copyFile", "@/a", "@/b"], ""],
    [["readTextFile", "@/b"], "abc"],
    [["copyFile", "@/a", "@/a"], "!Error: Invalid argument (os error 22), copyfile '@/a' -> '@/a'"],
    [["readTextFile", "@/a"], "abc"],
    [["copyFile", "@/no", "@/b"], `!${missing}, copyfile '@/no' -> '@/b'`],
    [["rename", "@/b", "@/c"], ""],
    [["rename", "@/b", "@/c"], `!${missing}, rename '@/b' -> '@/c'`],
    [["symlink", "a", "@/link"], ""],
    [["readLink", "@/link"], "a"],
    [["readLink", "@/a"], "!Error: Invalid argument (os error 22), readlink '@/a'"],
    [["realPath", "@/./link"], "@/a"],
    [["symlink", "nowhere", "@/broken"], ""],
    [["exists", "@/broken"], "false"],
    // Folders
    [["mkdir", "@/d/e"], `!${missing}, mkdir '@/d/e'`],
    [["mkdir", "@/d/e/", "true"], ""],
    [["mkdir", "@/d/e", true], ""],
    [["mkdir", "@/d"], "!AlreadyExists: File exists (os error 17), mkdir '@/d'"],
    [["mkdir", "@/a", true], "!AlreadyExists: File exists (os error 17), mkdir '@/a'"],
    [["mkdir", "@/a/d", true], "!NotADirectory: Not a directory (os error 20), mkdir '@/a/d'"],
    [["readDir", "@/d"], '[{"name":"e","isFile":false,"isDirectory":true,"isSymlink":false}]'],
    [["readDir", "@/d/e"], "[]"],
    [["remove", "@/d"], "!Error: Directory not empty (os error 39), remove '@/d'"],
    [["remove", "@/d", "TRUE"], "!Error: Directory not empty (os error 39), remove '@/d'"],
    [["symlink", "d", "@/folder link"], ""],
    [["remove", "@/folder link", true], ""],
    [["symlink", "d", "@/folder link"], ""],
    [["remove", "@/folder link/", true], ""],
    [["exists", "@/d/e"], "true"],
    [["remove", "@/d", true], ""],
    [["remove", "@/d", true], `!${missing}, remove '@/d'`],
    // Sizes, times, permissions
    [["truncate", "@/c", 1], ""],
    [["readTextFile", "@/c"], "a"],
    [["truncate", "@/c", 2 ** 40], ""],
    [["readTextFile", "@/c"], "!Error: Cannot allocate memory (os error 12), readtextfile '@/c'"],
    [["truncate", "@/c", 1], ""],
    [["truncate", "@/no", 1], `!${missing}, truncate '@/no'`],
    [["truncate", "@/c", -1], "!TypeError: len must be a number"],
    [["utime", "@/c", -1, 0], "!TypeError: atime must be a non-negative number of seconds"],
    [["utime", "@/c", 0, NaN], "!TypeError: mtime must be a non-negative number of seconds"],
    [["utime", "@/c", 0, "1 "], "!TypeError: mtime must be a number"],
    [["utime", "@/c", 0, 1e300], "!Error: Invalid argument (os error 22), utime '@/c'"],
    [["utime", "@/c", "-0", "+1.5e0"], ""],
    [["chmod", "@/c", -1], "!TypeError: mode must be a number"],
    [["chmod", "@/no", 420], `!${missing}, chmod '@/no'`],
    [["chmod", "@/c", 0o400], ""],
    // Open files: the first has the number 0, and no number comes again
    [["open", "@/a", "{}"], "!Error: 'options' requires at least one option to be true"],
    [["open", "@/a", '{"read":true,"truncate":true}'],
        "!TypeError: 'create', 'createNew' and 'truncate' need 'write' or 'append'"],
    [["open", "@/a", '{"append":true,"truncate":true}'], "!Error: Invalid argument (os error 22), open '@/a'"],
    [["open", "@/a", '{"read":1}'],
        "!TypeError: invalid open options: invalid type: integer `1`, expected a boolean at line 1 column 9"],
    [["open", "@/a", '{"read":true,"mode":4294967296}'],
        "!TypeError: invalid open options: invalid value: integer `4294967296`, expected u32 at line 1 column 30"],
    [["open", "@/a", '{"write":true,"createNew":true}'], "!AlreadyExists: File exists (os error 17), open '@/a'"],
    [["open", "@/a", '{"read":true,"more":[{}]}'], "0"],
    [["close", 0], ""],
    [["close", 0], "!BadResource: Bad resource ID"],
    [["open", "@/a", "[true, true]"], "1"],
    [["read", 1, 2], new Uint8Array([97, 98])],
    [["read", 1, 0], new Uint8Array()],
    [["read", 1, 100_000_000], new Uint8Array([99])],
    [["read", 1, 9], new Uint8Array()],
    [["seek", 1, 0, 2], "3"],
    [["seek", 1, -2, 1], "1"],
    [["seek", 1, -9, 1], "!Error: Invalid argument (os error 22), seek"],
    [["seek", 1, -1, 0], "!TypeError: negative offset from start"],
    [["seek", "x", -1, 3], "!TypeError: Invalid seek mode: 3"],
    [["seek", 1, 0, 256], "!TypeError: whence must be a number"],
    [["seek", 1, "+-5", 1], "!TypeError: offset must be a number"],
    [["write", 1, bytes], "3"],
    [["write", 1, "abc"], "!TypeError: write expects a Uint8Array"],
    [["ftruncate", 1, 2], ""],
    [["fsync", 1], ""],
    [["fdatasync", 1], ""],
    [["futime", 1, 5, 5], ""],
    [["readTextFile", "@/a"], "aa"],
    [["read", 1.5, 1], "!TypeError: rid must be a number"],
    [["read", 7, "x"], "!TypeError: size must be a number"],
    [["read", 7, 1], "!BadResource: Bad resource ID"],
    [["open", "@/a", read], "2"],
    [["write", 2, bytes], "!PermissionDenied: Bad file descriptor (os error 9), write"],
];

const show = value => value instanceof Uint8Array ? `bytes ${value}` : String(value);

await withFolder(async folder => {
    const place = text => typeof text === "string" ? text.replaceAll("@", folder) : text;
    for (const [call, wanted] of calls) {
        let found;
        try {
            found = show(fs_op_sync(...call.map(place)));
        } catch (error) {
            found = `!${error.message}`;
            await check(() => fs_op(...call.map(place)), error.message);
        }
        check(() => found, show(place(wanted)), call.join(" "));
    }
    await check(async () => show(await fs_op("readFile", `${folder}/c`)), "bytes 97");
});

const thrower = { toString() { throw "no text"; } };
for (const op of [fs_op, fs_op_sync]) {
    try {
        op("readFile", thrower);
        throw new Error("nothing was thrown");
    } catch (error) {
        check(() => error, "no text");
    }
}
