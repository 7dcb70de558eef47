// A script that fails since it is first needed where the stack ends runs again later, and so do the modules that it needs.
const blob = new Blob([]);
for (const [use, name] of [
    [() => URL, "URL"], [() => blob.stream().getReader, "Blob's stream"], [() => TransformStream, "TransformStream"],
    [() => Event, "Event"],
]) {
    let failed = 0;
    const fall = () => {
        try {
            fall();
        } catch (error) {
            try { use(); } catch { ++failed; }
            throw error;
        }
    };
    try { fall(); } catch {}
    if (failed === 0 || typeof use() !== "function") throw new Error(`${name} is lost`);
}
if (new URL("http://a/b").pathname !== "/b") throw new Error("URL is lost");

// Operations that a script adds to the native ones are there before it runs.
if (typeof __quillmere__.internal_transfer_array_buffer !== "function") throw new Error("an operation is missing");

// What a script makes of a global changes nothing for the others.
const { webidl } = globalThis;
globalThis.webidl = undefined;
if (!new URLPattern({ pathname: "/:name" }).test("http://a/b")) throw new Error("URLPattern needs the global webidl");
globalThis.webidl = webidl;

// Touching the globals whose scripts run late brings no further names, and changes neither attributes nor order.
const state = () => JSON.stringify(Object.getOwnPropertyNames(globalThis).map(name => [name, Object.keys(globalThis).includes(name)]));
const before = state();
for (const name of Object.getOwnPropertyNames(globalThis)) {
    if (name !== "undefined" && globalThis[name] === undefined) throw new Error(`${name} is listed, but not defined`);
}
if (state() !== before) throw new Error(`before: ${before}\nafter: ${state()}`);
