// Classes: fields, private elements, `super` in every place, and what runs when.
const log = [];
const say = (text) => (log.push(text), text);

class Base {
  static #count = 0;
  #value = say("base field");
  static made() { return Base.#count; }
  constructor() {
    say("base " + new.target.name);
    Base.#count++;
  }
  get value() { return this.#value; }
  set value(next) { this.#value = next; }
  #secret() { return "secret of " + this.name; }
  tell() { return this.#secret(); }
  static has(object) { return #value in object; }
  name = "base";
}
class Derived extends Base {
  [say("key")] = say("derived field");
  static { say("static block"); }
  constructor(late) {
    const parent = () => super();
    if (late) parent();
    else super();
    this.arrow = () => super.tell();
  }
  tell() { return "derived " + super.tell(); }
  static made() { return "D" + super.made(); }
}
const made = new Derived(true);
const check = (run, wanted) => {
  const got = run();
  if (got !== wanted) throw new Error(`${run} gives ${got}, not ${wanted}`);
};
check(() => log.join(), "key,static block,base field,base Derived,derived field");
check(() => made.tell() + made.arrow(), "derived secret of basesecret of base");
made.value = 5;
check(() => made.value, 5);
check(() => Base.has(made) + " " + Base.has({}), "true false");
new Derived(false);
check(() => Derived.made(), "D2");

const refuses = (name, run) => {
  let thrown = "nothing";
  try { run(); } catch (error) { thrown = error.name; }
  if (thrown !== name) throw new Error(`${run} throws ${thrown}, not a ${name}`);
};
refuses("TypeError", () => Derived());
refuses("TypeError", () => Base.prototype.tell.call({}));
refuses("ReferenceError", () => new (class extends Base { constructor() { this.x = 1; super(); } })());
refuses("ReferenceError", () => new (class extends Base { constructor() { super(); super(); } })());
refuses("ReferenceError", () => new (class extends Base { constructor() {} })());
refuses("TypeError", () => new (class extends Base { constructor() { super(); return 1; } })());
refuses("ReferenceError", () => { class A extends A {} });
refuses("TypeError", () => { class A { static f() { A = 1; } } A.f(); });

// A direct eval may call super() for the constructor around it.
class ByEval extends Base { constructor(times) { while (times--) eval("(() => super())()"); this.same = eval("this") === this; } }
check(() => new ByEval(1).same, true);
refuses("ReferenceError", () => new ByEval(0));
refuses("ReferenceError", () => new ByEval(2));

// The initialisers of fields don't see the constructor's parameters; anonymous functions take names.
const a = "outer";
class Fields { f = () => a; constructor(a) { this.a = a; } ["computed"] = class {}; static s = function () {}; }
check(() => new Fields("inner").f(), "outer");
check(() => new Fields().f.name + new Fields().computed.name + Fields.s.name, "fcomputeds");
check(() => new (class extends Array { constructor(...items) { super(...items, 3); } })(1, 2).length, 3);

// The order of definition and construction, and the words of errors.
{
  const log = (...words) => (print(...words), words[0]);
  class Base {
    static [log("static key")] = log("static value");
    [log("field key")] = log("field value");
    #secret = 1;
    static { log("static block", this === Base); }
    constructor(x) { log("constructor", x, new.target.name); this.x = x; }
    get secret() { return this.#secret; }
    set secret(value) { this.#secret = value; }
    #hidden() { return "hidden " + this.x; }
    reveal() { return this.#hidden(); }
    static has(object) { return #secret in object; }
    method() { return "Base.method " + this.x; }
  }
  class Derived extends Base {
    y = log("derived field", this.x);
    constructor(x) { log("before super"); super(x + 1); log("after super", this.y); }
    method() { return "Derived, " + super.method(); }
    get secret() { return super.secret * 10; }
    set secret(value) { super.secret = value + 1; }
  }
  const d = new Derived(1);
  d.secret = 4;
  log(d.secret, d.reveal(), d.method(), Base.has(d), Base.has({}));

  const errors = {
    "call without new": () => Base(),
    "foreign private": () => Base.prototype.reveal.call({}),
    "this before super": () => new (class extends Base { constructor() { this.x; } })(),
    "no super": () => new (class extends Base { constructor() { } })(),
    "super twice": () => new (class extends Base { constructor() { super(); super(); } })(),
    "bad heritage": () => class extends 5 { },
    "primitive result": () => new (class extends Base { constructor() { super(); return 1; } })(),
    "new on a method": () => new d.method(),
    "getter only": () => { new (class { get #a() { return 1; } constructor() { this.#a = 2; } })(); },
  };
  for (const [name, body] of Object.entries(errors)) {
    try { body(); log(name, "passed"); } catch (error) { log(name + ":", error.constructor.name, error.message); }
  }
  class Default extends Base { }
  log(new Default(3).x, Default.length, Default.name, Object.getPrototypeOf(Default) === Base);
  log(new (class extends Array { first() { return this[0]; } })(7, 8).first());
  log(class { static name = "own"; }.name, (class { }).name === "", ({ f: class { } }).f.name);
  const key = "by key";
  log(({ [key]: class { static seen = this.name; } })[key].seen, ({ [key]: class { static get name() { return "own"; } } })[key].name);
}
