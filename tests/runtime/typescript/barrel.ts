// A package behind one module that exports all others: they import each other through it, and types are imported and
// exported like values.
import * as everything from "./fixtures/internal";
import { describe, measure, Options, Shape } from "./fixtures/internal";
export { Options as Settings } from "./fixtures/internal";

const expected = "area,describe,measure: a square of 9";
const found = Object.keys(everything) + ": " + describe({ unit: "square" }, measure({ side: 3 }));
if (found !== expected) throw new Error(found);
