// Matrices of the plane: [a c e; b d f; 0 0 1].

import { builtin, isArray } from "quillmere:internal/kit";

const { cos, sin, PI } = builtin("math");

const identity = { a: 1, b: 0, c: 0, d: 1, e: 0, f: 0 };
const fields = ["a", "b", "c", "d", "e", "f"];

/// Whatever scripts may give for a matrix, as an object with the members a to f.
export function parseMatrixInit(init) {
    if (init === undefined || init === null) return { ...identity };
    if (isArray(init)) {
        if (init.length === 6) return { a: init[0], b: init[1], c: init[2], d: init[3], e: init[4], f: init[5] };
        if (init.length === 16) return { a: init[0], b: init[1], c: init[4], d: init[5], e: init[12], f: init[13] };
        throw new TypeError(`DOMMatrix constructor: array must have length 6 or 16, got ${init.length}`);
    }
    if (typeof init === "string") {
        const number = "\\s*([-+.eE\\d]+)\\s*";
        const match = init.match(new RegExp(`matrix\\(${[number, number, number, number, number, number].join(",")}\\)`));
        if (!match) return { ...identity };
        const [, a, b, c, d, e, f] = match;
        return {
            a: parseFloat(a), b: parseFloat(b), c: parseFloat(c), d: parseFloat(d), e: parseFloat(e), f: parseFloat(f),
        };
    }
    return {
        a: init.a ?? init.m11 ?? 1, b: init.b ?? init.m12 ?? 0,
        c: init.c ?? init.m21 ?? 0, d: init.d ?? init.m22 ?? 1,
        e: init.e ?? init.m41 ?? 0, f: init.f ?? init.m42 ?? 0,
    };
}

const translation = (x = 0, y = 0) => [1, 0, 0, 1, x, y];
const scaling = (x, y = x) => [x, 0, 0, y, 0, 0];
const rotation = degrees => {
    const angle = degrees * PI / 180;
    return [cos(angle), sin(angle), -sin(angle), cos(angle), 0, 0];
};

export class DOMMatrixReadOnly {
    a = 1;
    b = 0;
    c = 0;
    d = 1;
    e = 0;
    f = 0;
    is2D = true;

    constructor(init) { copy(this, parseMatrixInit(init)); }

    get m11() { return this.a; }
    get m12() { return this.b; }
    get m21() { return this.c; }
    get m22() { return this.d; }
    get m41() { return this.e; }
    get m42() { return this.f; }
    get isIdentity() {
        return this.a === 1 && this.b === 0 && this.c === 0 && this.d === 1 && this.e === 0 && this.f === 0;
    }

    /// The map that applies `other` first.
    multiply(other) {
        const { a, b, c, d, e, f } = this, o = parseMatrixInit(other);
        return new DOMMatrix([
            a * o.a + c * o.b, b * o.a + d * o.b,
            a * o.c + c * o.d, b * o.c + d * o.d,
            a * o.e + c * o.f + e, b * o.e + d * o.f + f,
        ]);
    }
    translate(tx, ty) { return this.multiply(translation(tx, ty)); }
    scale(sx, sy) { return this.multiply(scaling(sx, sy)); }
    rotate(angleDegrees) { return this.multiply(rotation(angleDegrees)); }
    /// Six times NaN when there is none.
    inverse() {
        const { a, b, c, d, e, f } = this, determinant = a * d - b * c;
        const i = determinant === 0 || determinant - determinant !== 0 ? NaN : 1 / determinant;
        return new DOMMatrix([d * i, -b * i, -c * i, a * i, (c * f - d * e) * i, (b * e - a * f) * i]);
    }
    transformPoint({ x, y }) { return { x: this.a * x + this.c * y + this.e, y: this.b * x + this.d * y + this.f }; }
    toFloat32Array() { return new Float32Array([this.a, this.b, this.c, this.d, this.e, this.f]); }
    toString() { return `matrix(${this.a}, ${this.b}, ${this.c}, ${this.d}, ${this.e}, ${this.f})`; }
}

function copy(matrix, from) {
    for (const field of fields) matrix[field] = from[field];
    return matrix;
}

export class DOMMatrix extends DOMMatrixReadOnly {
    multiplySelf(other) { return copy(this, this.multiply(other)); }
    translateSelf(tx, ty) { return this.multiplySelf(translation(tx, ty)); }
    scaleSelf(sx, sy) { return this.multiplySelf(scaling(sx, sy)); }
    rotateSelf(angleDegrees) { return this.multiplySelf(rotation(angleDegrees)); }
    invertSelf() { return copy(this, this.inverse()); }
}
