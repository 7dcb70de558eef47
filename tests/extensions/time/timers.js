// The order in which timers fire, and what they are given.
import { sleep } from "quillmere:time";
import { check } from "../fixtures/check.js";

const events = [];
const note = (...words) => events.push(words.join(" "));

const four = setTimeout(note, 4, "four");
check(() => four, 1);
setTimeout(note, 0, "zero", "with", "words");
setTimeout(note, -1, "negative");
setTimeout(note, "2", "text");
setTimeout(note, 2.9, "fraction");
setTimeout("note('a text is no code')", 0);
const cleared = setTimeout(note, 1, "never");
clearTimeout(cleared);
clearTimeout();
clearTimeout(12345);

let ticks = 0;
const interval = setInterval(() => {
    note("tick");
    Promise.resolve().then(() => note("job"));
    if (++ticks === 2) clearInterval(interval);
}, 10);
// Either function clears both kinds, which are numbered together.
check(() => interval, cleared + 1);
clearTimeout(setInterval(note, 1, "never"));
clearInterval(four);

let thrown;
try {
    setTimeout(note, Symbol());
} catch (error) {
    thrown = error;
}
check(() => thrown instanceof TypeError, true);

while (ticks < 2) await sleep(1);
check(() => events.join(), "zero with words,negative,text,fraction,tick,job,tick,job");
check(() => setTimeout.length, 2);
check(() => Object.keys(globalThis).includes("setTimeout"), false);

// An interval doesn't make up for the ticks that it has missed.
let late = 0;
await new Promise(resolve => {
    const interval = setInterval(() => {
        if (++late > 1) return;
        for (const start = Date.now(); Date.now() < start + 50;) {}
        setTimeout(() => resolve(clearInterval(interval)), 0);
    }, 1);
});
check(() => late, 2);
