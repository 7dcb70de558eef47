// Where things of any size have filled the memory, a script gets a RangeError and goes on: no operation gets lost, no library
// crashes. (Sanitizers take much of the address space.)
import { Command } from "quillmere:command";
import { execPath } from "quillmere:process";

const program = new URL("fixtures/fill_memory.js", import.meta.url).pathname;
if (!execPath().includes("build-checked")) for (const things of ["patterns", "functions", "words"]) {
    const run = `ulimit -v 700000; exec '${execPath()}' run '${program}' ${things}`;
    const { stdout, stderr, code } = new Command("bash", { args: ["-c", run] }).outputSync();
    if (stdout !== "RangeError\n") throw new Error(`${things}: ${code} ${stdout}${stderr}`);
}
