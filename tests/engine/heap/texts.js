// In stress mode every 1009 instructions.
// Texts survive collections and the reuse of memory, those that the engine itself names included.
const texts = { known: "encodeURIComponent", short: "0123456789", middle: "0123456789".repeat(5), long: "0123456789".repeat(50) };
let last;
for (let i = 0; i < 500000; i++) last = { i, text: "text " + i };
if (texts.known !== "encodeURI" + "Component" || eval("typeof encodeURIComponent") !== "function") throw new Error(texts.known);
for (const name of ["short", "middle", "long"]) {
    const text = texts[name];
    for (let i = 0; i < text.length; i++) if (text[i] !== "0123456789"[i % 10]) throw new Error(text);
}

// Templates that add to a text leave it where it is: to copy it each time would take a minute.
let grown = "", wanted = "";
for (let i = 0; i < 100000; i++) grown = `<${i}>${grown}`, grown = `${grown}${i}한\n`, grown = `(${grown})`;
for (let i = 0; i < 100000; i++) wanted = "(<" + i + ">" + wanted + i + "한\n)";
if (grown !== wanted) throw new Error("differs");

// Nor does a loop copy a text that takes characters off it, though it cuts emoji in half.
let rest = "a😀".repeat(200000), sum = 0;
for (; rest; rest = rest.slice(1)) sum += rest.charCodeAt(0);
if (sum !== 200000 * (0x61 + 0xD83D + 0xDE00)) throw new Error(sum);
