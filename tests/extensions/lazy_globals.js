// A script that fails since it is first needed where the stack ends runs again later.
let failed = 0;
(function fall() {
    try { fall(); } catch { try { URL; } catch { ++failed; } }
})();
if (failed === 0 || new URL("http://a/b").pathname !== "/b") throw new Error("URL is lost");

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
