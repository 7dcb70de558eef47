// Each method once on a dense, a holey and a frozen Array, on an array-like object, and on a Proxy that logs what is
// asked of it.
const methods = [
  ["at", -1],
  ["concat", [7, , 8], 9],
  ["copyWithin", 1, 0, 2],
  ["entries"],
  ["every", (x) => x > 0],
  ["fill", 0, 1, 3],
  ["filter", (x) => x > 1],
  ["find", (x) => x === 2],
  ["findIndex", (x) => x === 2],
  ["findLast", (x) => x > 0],
  ["findLastIndex", (x) => x > 0],
  ["flat"],
  ["flatMap", (x) => [x, [x]]],
  ["forEach", (x) => x],
  ["includes", undefined],
  ["indexOf", 1, -3],
  ["join", "-"],
  ["keys"],
  ["lastIndexOf", 1],
  ["map", (x) => x * 2],
  ["pop"],
  ["push", 5, 6],
  ["reduce", (sum, x) => sum + x],
  ["reduceRight", (sum, x) => sum + "" + x],
  ["reverse"],
  ["shift"],
  ["slice", 1, -1],
  ["some", (x) => x > 2],
  ["sort"],
  ["sort", (a, b) => b - a],
  ["splice", 1, 1, "a", "b"],
  ["splice", 0, 2],
  ["toLocaleString"],
  ["toReversed"],
  ["toSorted"],
  ["toSpliced", 1, 1, "a", "b"],
  ["toString"],
  ["unshift", "a", "b"],
  ["values"],
  ["with", 1, "w"],
];

function text(value) {
  if (value === receiver) return "itself";
  if (Array.isArray(value)) {
    let parts = [];
    for (let i = 0; i < value.length; i++) parts[i] = i in value ? text(value[i]) : "-";
    return "[" + parts.join(" ") + "]";
  }
  if (value && typeof value.next === "function") return "iterator " + text(value.next().value);
  if (typeof value === "object") return "{" + Object.keys(value).map((key) => key + ":" + text(value[key])) + "}";
  return typeof value === "string" ? "'" + value + "'" : "" + value;
}

let receiver, log;
const names = {
  get: "get", set: "set", has: "has", deleteProperty: "delete", defineProperty: "define", getOwnPropertyDescriptor: "own",
};
const traps = {};
for (const trap in names) {
  traps[trap] = (target, key, ...rest) => {
    log.push(names[trap] + " " + key.toString());
    return Reflect[trap](target, key, ...rest);
  };
}
const receivers = {
  dense: () => [3, 1, 2, 1],
  holey: () => [3, , 1, ,],
  frozen: () => Object.freeze([2, 1]),
  like: () => ({ length: 3, 0: 3, 2: 1 }),
  proxy: () => new Proxy([2, , 1], traps),
};

for (const [name, ...given] of methods) {
  print(name + " " + given.map((each) => (typeof each === "function" ? "f" : text(each))));
  for (const kind in receivers) {
    receiver = receivers[kind]();
    log = [];
    let result;
    try {
      result = text(Array.prototype[name].apply(receiver, given));
    } catch (error) {
      result = error.name;
    }
    const asked = kind === "proxy" ? " | " + log.join(", ") : "";
    const left = kind === "like" ? { ...receiver } : receiver;
    receiver = undefined;
    print("  " + kind + ": " + result + " leaves " + text(left) + asked);
  }
}
