// Lists of [name, value] in the order in which they came, as URLSearchParams and FormData have them.

import { SafeMap, SafeSet } from "quillmere:internal/kit";

/// An index of the list, so that setting thousands of names doesn't search it for each: the first pair of each name, and
/// the names that have others. It is kept with the list, and takes in here what was added since.
const indexOf = list => {
    const index = list.index ??= { __proto__: null, length: 0, first: new SafeMap(), repeated: new SafeSet() };
    for (; index.length < list.length; index.length++) {
        const pair = list[index.length], name = pair[0];
        if (index.first.has(name)) index.repeated.add(name);
        else index.first.set(name, pair);
    }
    return index;
};

/// Gives the value to the first pair of the name and removes its others. Code that removes or moves pairs in any other way
/// must make a new list, since the index would be wrong.
export const setPair = (list, name, value) => {
    const index = list.index || list.length >= 32 ? indexOf(list) : undefined;
    const pair = index ? index.first.get(name) : list.find(each => each[0] === name);
    if (pair === undefined) return list.push([name, value]);
    pair[1] = value;
    if (index && !index.repeated.delete(name)) return;
    let kept = 0;
    for (let i = 0; i < list.length; i++) if (list[i] === pair || list[i][0] !== name) list[kept++] = list[i];
    list.length = kept;
    if (index) index.length = kept;
};
