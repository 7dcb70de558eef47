// "quillmere:command": other programs as children.

import { parseJSON, toJSON } from "quillmere:internal/kit";

const { ops, childOutput, programOutput, programOutputSync } = import.meta.native;

/// Native operations answer a failure as a text like "Error: Command 'x' error during spawn: ...".
const check = answer => {
    if (typeof answer === "string" && answer.startsWith("Error:")) throw new Error(answer);
    return answer;
};

const toResult = ([code, signal, stdout, stderr]) => ({ success: code === 0, code, signal, stdout, stderr });

/// A program with its options.
export class Command {
    #program;
    #options;

    constructor(program, options) {
        const given = {};
        for (const name of ["args", "cwd", "env", "clearEnv", "stdin", "stdout", "stderr"])
            if (options?.[name]) given[name] = options[name];
        for (const name of ["uid", "gid"]) if (options && options[name] !== undefined) given[name] = options[name];
        if (options?.windowsRawArguments) given.windowsRawArguments = options.windowsRawArguments;
        this.#program = program;
        this.#options = toJSON(given);
    }

    /// Runs the program to its end. Answers { success, code, signal, stdout, stderr }.
    async output() { return toResult(await programOutput(this.#program, this.#options)); }
    outputSync() { return toResult(programOutputSync(this.#program, this.#options)); }
    /// Starts the program and lets it run beside the script.
    spawn() {
        const { rid, pid } = parseJSON(check(ops.internal_command_spawn(this.#program, this.#options)));
        return new ChildProcess(`${rid}`, pid);
    }
}

/// A program that was started.
export class ChildProcess {
    #id;
    #pid;

    constructor(id, pid) {
        this.#id = id;
        this.#pid = pid;
    }

    get pid() { return this.#pid; }
    /// A promise of how the program ends: { success, code, signal }. Either this or output() can be had, and only once.
    get status() { return waitForEnd(this.#id); }
    async output() { return toResult(await childOutput(this.#id)); }
    kill(signal) { check(ops.internal_command_kill(this.#id, signal || "SIGTERM")); }
}
const waitForEnd = async id => parseJSON(await ops.internal_command_wait(id));
