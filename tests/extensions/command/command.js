import { check } from "../fixtures/check.js";
import { withFolder } from "../fixtures/folder.js";
import { ChildProcess, Command } from "quillmere:command";
import { existsSync, mkdirSync, readDirSync, readTextFileSync, symlinkSync, writeTextFileSync } from "quillmere:fs";
import { env, execPath } from "quillmere:process";

const shell = (script, options) => new Command("sh", { args: ["-c", script], ...options });
const missing = "No such file or directory (os error 2)", invalid = "Invalid argument (os error 22)";

// What a program is given and what comes of it, started in each of the three ways
env.set("PORTS", "inherited");
const outcomes = [
    [shell("echo hi; printf 'a\"\\t\\033\\377' >&2; exit 3"),
        { success: false, code: 3, signal: null, stdout: "hi\n", stderr: 'a"\t\x1b\uFFFD' }],
    [new Command("printf", { args: ["%s|", "a b", 5, null, "'$HOME'", ""] }),
        { success: true, code: 0, signal: null, stdout: "a b|5|'$HOME'||", stderr: "" }],
    [new Command("/usr/bin/env", { clearEnv: true, env: { A: "1=2", PORT: 80, NONE: "" } }),
        { success: true, code: 0, signal: null, stdout: "A=1=2\nPORT=80\nNONE=\n", stderr: "" }],
    [shell("yes | head -n1"), { success: true, code: 0, signal: null, stdout: "y\n", stderr: "" }],  // SIGPIPE ends it
    [shell("echo $PORT $PORTS", { env: { PORT: 80 } }), { success: true, code: 0, signal: null, stdout: "80 inherited\n", stderr: "" }],
    [shell("pwd; cat; ls /proc/self/fd | wc -l", { cwd: "/usr", stdin: "piped" }),
        { success: true, code: 0, signal: null, stdout: "/usr\n4\n", stderr: "" }],
    [shell("kill -KILL $$"), { success: false, code: 1, signal: "SIGKILL", stdout: "", stderr: "" }],
];
for (const [command, wanted] of outcomes) {
    for (const found of [command.outputSync(), await command.output(), await command.spawn().output()])
        check(() => JSON.stringify(found), JSON.stringify(wanted));
}
check(() => shell("echo x", { stdout: "null" }).outputSync().stdout, "");
await check(async () => (await shell("echo x", { stdout: "pipe" }).output()).stdout, "");

// Only root can have another user run a program; nobody's runs with more rights than were meant for it.
const asNobody = shell("id -u; id -G", { uid: 65534, gid: 65534 }), isRoot = shell("id -u").outputSync().stdout === "0\n";
check(() => asNobody.outputSync().stdout,
    isRoot ? "65534\n65534\n" : "Error: Error: Command 'sh' error during output: Operation not permitted (os error 1)");

// What can't be started
for (const [program, options, problem] of [
    ["no-such-program", {}, missing],
    ["true", { cwd: "/no/such/folder" }, missing],
    ["true", { args: ["a\0b"] }, invalid],
    ["true", { env: { "A=B": "c" } }, invalid],
    ["true", { uid: "nobody" }, invalid],
    ["true", { uid: -1 }, invalid],
]) {
    const command = new Command(program, options);
    check(() => command.outputSync(), `Error: Error: Command '${program}' error during output: ${problem}`);
    check(() => command.spawn(), `Error: Error: Command '${program}' error during spawn: ${problem}`);
    await check(() => command.output(), `Error: Command '${program}' error during output: ${problem}`);
}

// Output that nobody reads holds nobody up, and a child can be stopped while somebody waits for it
await check(async () => JSON.stringify(await shell("yes | head -c 3000000").spawn().status), '{"success":true,"code":0,"signal":null}');
const child = new Command("sleep", { args: ["1000"] }).spawn();
check(() => child instanceof ChildProcess && child.pid > 1, true);
const status = child.status;
setTimeout(() => child.kill("no such signal"), 10);
await check(async () => JSON.stringify(await status), '{"success":false,"code":1,"signal":"SIGTERM"}');
const id = __quillmere__.internal_command_spawn("true").match(/\d+/)[0] - 1;
await check(() => child.status, `Error: No child process found with ID ${id}`);
check(() => child.kill(),
    `Error: Error: Process error during kill (platform linux): No child process found with ID ${id}`);

// Nothing of the system is kept for children that have ended, though somebody may still ask for them
const ended = shell("echo bye; exit 3").spawn();
while (readTextFileSync(`/proc/${ended.pid}/stat`).split(" ")[2] !== "Z") ;
ended.kill();
const open = readDirSync("/proc/self/fd").length;
await new Command("true").spawn().status;
check(() => existsSync(`/proc/${ended.pid}`), false);
check(() => readDirSync("/proc/self/fd").length < open, true);
ended.kill();
await check(async () => JSON.stringify(await ended.output()), '{"success":false,"code":3,"signal":null,"stdout":"bye\\n","stderr":""}');

// The operations answer records
check(() => __quillmere__.internal_command_output_sync("printf", JSON.stringify({ args: [String.raw`\b\t\177"\377`] })),
    String.raw`{"success":true,"code":0,"signal":null,"stdout":"\u0008\t\u007f\"` + '\uFFFD","stderr":""}');

// The numbers of children
const { internal_command_kill, internal_command_wait } = __quillmere__;
for (const text of [" 7", "-7", "+", "", "4294967296"]) {
    check(() => internal_command_kill(text, ""), `Error: Process error during kill (platform linux): Invalid process ID: ${text}`);
    await check(() => internal_command_wait(text), "Error: Invalid process ID");
}
await check(() => internal_command_wait("+0099"), "Error: No child process found with ID 99");

// A program is looked for in the PATH that it is given, past files that can't run
await withFolder(folder => {
    symlinkSync("/bin/echo", `${folder}/mine`);
    mkdirSync(`${folder}/texts`);
    writeTextFileSync(`${folder}/texts/mine`, "");
    const mine = new Command("mine", { args: ["\uD800"], env: { PATH: `/no/such/folder:${folder}/texts:${folder}` } });
    check(() => mine.outputSync().stdout, "\uFFFD\n");
});

// Where there is no memory for what a program writes, the call has failed. (Sanitizers take much of the address space.)
if (!execPath().includes("/build-")) await withFolder(folder => {
    writeTextFileSync(`${folder}/child.js`, `
        import { Command } from "quillmere:command";
        const output = new Command("head", { args: ["-c", "300M", "/dev/zero"] }).output();
        console.log(await output.catch(error => error));`);
    const run = shell(`ulimit -v 1000000; '${execPath()}' run '${folder}/child.js'`);
    check(() => run.outputSync().stdout, "Error: Command 'head' error during output: Cannot allocate memory (os error 12)\n");
});

// Children at once
await withFolder(async folder => {
    const pipe = `${folder}/pipe`;
    new Command("mkfifo", { args: [pipe] }).outputSync();
    const reader = new Command("cat", { args: [pipe] }).output();
    await shell(`echo through > ${pipe}`).output();
    await check(async () => (await reader).stdout, "through\n");
});

// The end of one is not taken for another's
const ends = new Set();
await Promise.all(Array.from({ length: 4 }, async () => {
    for (let run = 0; run < 25; run++) ends.add((await shell("exec >&- 2>&-; sleep 0.01").spawn().status).code);
}));
check(() => [...ends].join(), "0");
