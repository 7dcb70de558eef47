// Not in stress mode: too long for it.
// Several threads mark what lives here. All of it survives, and what is held weakly goes when nobody else holds it.
const count = 50000;
const records = [], lost = [], byRecord = new WeakMap(), byName = {}, found = new Map();
let chain = null;
for (let i = 0; i < 2 * count; i++) {
    const record = { i, name: `record number ${i}`, place: [i, i + 0.5], tell: () => i };
    byRecord.set(record, { of: i, next: {} });
    byRecord.set(byRecord.get(record).next, `reached through number ${i}`);  // an entry that another one keeps alive
    if (i >= count) {
        lost.push(new WeakRef(record));
        continue;
    }
    records.push(record);
    byName[record.name] = i;
    found.set(record, new Set([record.name]));
    chain = { i, next: chain };
}
await 0, await 0;  // until then a new WeakRef keeps its target alive
for (let i = 0; i < 2000000; i++) ({ i, list: [i] });

let wrong = 0;
for (let i = 0; i < count; i++) {
    const record = records[i], kept = byRecord.get(record);
    if (record.i !== i || record.name !== `record number ${i}` || record.place[1] !== i + 0.5 || record.tell() !== i) wrong++;
    if (kept.of !== i || byRecord.get(kept.next) !== `reached through number ${i}`) wrong++;
    if (byName[record.name] !== i || !found.get(record).has(record.name)) wrong++;
}
for (let i = count; i--; chain = chain.next) if (chain.i !== i) wrong++;
if (wrong || chain) throw new Error(`${wrong} wrong`);
const left = lost.filter(reference => reference.deref()).length;  // a register may still name the last one
if (left > 1) throw new Error(`${left} are still there`);
