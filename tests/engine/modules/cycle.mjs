// A cycle: functions can be called before their module ran, variables are live, and every name leads to one variable.
import makeText, { bee, count, increment, callBack } from "./fixtures/cycle_partner.mjs";
import * as partner from "./fixtures/cycle_partner.mjs";
export { bee as again, early } from "./fixtures/cycle_partner.mjs";
export * as everything from "./fixtures/cycle_partner.mjs";
export function fromHere() { return "from here: " + bee; }
export let late = 1;

print(makeText(), bee, count);
increment();
print(count, partner.count, callBack());
try {
    count = 5;
} catch (error) {
    print(error.name);
}
print(partner.early, partner.everything === partner, import.meta === import.meta);
