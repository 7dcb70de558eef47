// Not in stress mode: it collects too often for memory to run out within an instruction.
// Where that happens, the handler around the instruction runs: not the one of a block that the script has left.
const lower = () => limitMemory(1000000), bigints = new BigInt64Array([2n ** 62n]);
const instructions = {
    "an object": () => { let o; try { lower(); } catch { return; } for (;;) o = { o }; },
    "a closure": () => { let f; try { lower(); } catch { return; } for (;;) f = () => {}; },
    "a scope": () => { try { lower(); } catch { return; } for (let i = 0; ; i++) () => i; },
    "a pattern": () => { let r; try { lower(); } catch { return; } for (;;) r = /x/; },
    "a BigInt": () => { let n; try { lower(); } catch { return; } for (;;) n = bigints[0]; },
};
for (const [name, make] of Object.entries(instructions)) {
    let error;
    try { make(); } catch (thrown) { error = thrown; }
    limitMemory(2 ** 30);
    if (!(error instanceof RangeError)) throw new Error(`${name}: ${error}`);
}
