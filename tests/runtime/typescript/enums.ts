{ enum Leaked { A } }
// Enums are objects with the scope of a `let` in blocks, and their parts are one object.
enum Level {
    Low = 1 << 0,
    High = 1 << 1,
    All = Low | High,
    Next,
}
enum Level {
    Text = "t",
    Copy = All + High,
}
enum Other {
    Low = "low",
    Same = Other.Low,
    Foreign = Level.Text,
    Length = "four".length,
}
const perTurn: object[] = [];
for (const turn of [1, 2]) {
    enum Inner {
        A = turn,
    }
    enum Inner {
        B = A * 10,
    }
    perTurn.push(Inner);
}
{
    enum Inner {
        C,
    }
    perTurn.push(Inner);
}
const five = 5;
enum Counted {
    A = five,
    B,
    C = -five + 1,
    D,
}

const found = JSON.stringify([Level, Other, ...perTurn, Counted, typeof Leaked]);
const expected = JSON.stringify([
    { 1: "Low", 2: "High", 3: "All", 4: "Next", 5: "Copy", Low: 1, High: 2, All: 3, Next: 4, Text: "t", Copy: 5 },
    { 4: "Length", Low: "low", Same: "low", Foreign: "t", Length: 4 },
    { 1: "A", 10: "B", A: 1, B: 10 },
    { 2: "A", 20: "B", A: 2, B: 20 },
    { 0: "C", C: 0 },
    { 5: "A", 6: "B", A: 5, B: 6, C: -4, "-4": "C", D: -3, "-3": "D" },
    "undefined",
]);
if (found !== expected) throw new Error(found);
