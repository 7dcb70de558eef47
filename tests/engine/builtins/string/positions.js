// In stress mode every 997 instructions.
// Indexes into texts that aren't ASCII: each answer is compared with that of an array of the same units.
let seed = 7;
const random = (below) => (seed = (seed * 48271) % 2147483647) % below;
const letters = ["a", "b ", "ß", "語", "😀", "\uD800", "x".repeat(70), "語".repeat(40), "😀".repeat(30)];

const unitsOf = (text) => Array.from({ length: text.length }, (_, i) => text.charCodeAt(i));
const textOf = (units) => units.map((unit) => String.fromCharCode(unit)).join("");
const check = (found, wanted, what) => {
    if (found !== wanted) throw new Error(`${what}: ${escape(String(found))} is not ${escape(String(wanted))}`);
};

for (let round = 0; round < 40; round++) {
    let text = "";
    const units = [];
    for (let step = 0; step < 30; step++) {
        // It grows at both ends while it is read from the middle.
        const piece = letters[random(letters.length)];
        const before = random(3) === 0;
        text = before ? piece + text : text + piece;
        units.splice(before ? 0 : units.length, 0, ...unitsOf(piece));
        check(text.length, units.length, "length");
        for (let i = 0; i < 4; i++) {
            const from = random(units.length), to = random(units.length + 1);
            check(text.charCodeAt(from), units[from], `charCodeAt(${from})`);
            const [low, high] = [Math.min(from, to), Math.max(from, to)], part = text.substring(from, to);
            check(part.length, high - low, "length of a part");
            check(part, textOf(units.slice(low, high)), `substring(${from}, ${to})`);
            if (part.isWellFormed()) check(text.indexOf(part, low), low, "indexOf");  // halves of pairs aren't found
        }
    }
    for (let i = 0; i < text.length; i++) check(text.charCodeAt(i), units[i], "in order");
    for (let i = text.length; i-- > 0;) check(text.charCodeAt(i), units[i], "backwards");
    const front = text.slice(0, -3);  // lies in the memory of the whole
    for (let i = front.length; i-- > 0;) {
        check(text.charCodeAt(i + 3), units[i + 3], "three further");
        check(front.charCodeAt(i), units[i], "backwards in a part");
    }
}

// Texts that go on from the same ones, and that nobody reads before the end. Halves of pairs meet and part.
const long = "語".repeat(2800);
for (let round = 0; round < 5; round++) {
    const texts = [[long, unitsOf(long)]];
    for (let step = 0; step < 60; step++) {
        const [text, units] = texts.at(-1 - random(Math.min(texts.length, 3)));
        const piece = random(3) ? letters[random(letters.length)] : "\uDC00", more = unitsOf(piece), cut = random(3);
        texts.push(random(4) ? [text + piece, [...units, ...more]]
            : random(2) ? [piece + text, [...more, ...units]]
            : [text.slice(cut, text.length - 1), units.slice(cut, -1)]);
    }
    for (const [text, units] of texts) {
        const last = units.length - 1;
        check(text.charCodeAt(last), units[last], "last");
        check(text, textOf(units), "all");
    }
}
