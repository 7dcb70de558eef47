// The queuing strategies: how much a chunk counts, and how much a queue should hold.

import { defineClass, dictionary, isObject } from "quillmere:internal/kit";

const readMark = init => {
    const { highWaterMark } = dictionary(init);
    if (highWaterMark === undefined) throw new TypeError("highWaterMark is required");
    return +highWaterMark;
};
const refuse = () => {
    throw new TypeError("Incompatible strategy receiver");
};
// All strategies of a kind share one function.
const { size: countSize } = { size: () => 1 };
const { size: byteSize } = { size: chunk => chunk.byteLength };

export class CountQueuingStrategy {
    #highWaterMark;
    constructor(init) { this.#highWaterMark = readMark(init); }
    get highWaterMark() { return isObject(this) && #highWaterMark in this ? this.#highWaterMark : refuse(); }
    get size() { return isObject(this) && #highWaterMark in this ? countSize : refuse(); }
}

export class ByteLengthQueuingStrategy {
    #highWaterMark;
    constructor(init) { this.#highWaterMark = readMark(init); }
    get highWaterMark() { return isObject(this) && #highWaterMark in this ? this.#highWaterMark : refuse(); }
    get size() { return isObject(this) && #highWaterMark in this ? byteSize : refuse(); }
}

defineClass(CountQueuingStrategy);
defineClass(ByteLengthQueuingStrategy);
