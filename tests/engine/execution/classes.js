// Classes: order of definition and construction, private elements, super.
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
