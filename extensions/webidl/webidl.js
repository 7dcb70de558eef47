// WebIDL conversions: how web interfaces read their arguments, word their errors and mark their objects.
//
// A converter is a function (V, prefix, context, options) that answers the converted value or throws. Prefix and context
// only say where the value came from: "Failed to execute 'key' on 'Storage'", "Argument 1".

import {
    apply, define, defineClass, defineProperty, freeze, isObject, keys, List, load, methodOf, requireArguments, resolved,
    SafeSet, showMembers, upon,
} from "quillmere:internal/kit";

const brand = Symbol("[[webidl.brand]]");

function makeException(ErrorType, message, prefix, context) {
    return new ErrorType(`${prefix ? prefix + ": " : ""}${context ? context : "Value"} ${message}`);
}
const fail = (message, prefix, context) => { throw makeException(TypeError, message, prefix, context); };

function type(V) {
    if (V === null) return "Null";
    switch (typeof V) {
        case "undefined": return "Undefined";
        case "boolean": return "Boolean";
        case "number": return "Number";
        case "string": return "String";
        case "symbol": return "Symbol";
        case "bigint": return "BigInt";
        default: return "Object";
    }
}

// --- Numbers

function toNumber(V) {
    if (typeof V === "bigint") throw new TypeError("Cannot convert a BigInt value to a number");
    return Number(V);
}

const withoutNegativeZero = x => x === 0 ? 0 : x;

function roundHalfToEven(x) {
    const below = Math.floor(x), rest = x - below;
    return withoutNegativeZero(rest < 0.5 || (rest === 0.5 && below % 2 === 0) ? below : below + 1);
}

function integerConverter(bits, signed) {
    const safe = bits === 64;
    const upper = safe ? Number.MAX_SAFE_INTEGER : 2 ** (signed ? bits - 1 : bits) - 1;
    const lower = !signed ? 0 : safe ? Number.MIN_SAFE_INTEGER : -(2 ** (bits - 1));
    const modulus = 2 ** bits;
    return (V, prefix, context, options = {}) => {
        let x = toNumber(V);
        if (options.enforceRange) {
            if (!Number.isFinite(x)) fail("is not a finite number", prefix, context);
            x = withoutNegativeZero(Math.trunc(x));
            if (x < lower || x > upper)
                fail(`is outside the accepted range of ${lower} to ${upper}, inclusive`, prefix, context);
            return x;
        }
        if (options.clamp) {
            return Number.isNaN(x) ? 0 : roundHalfToEven(Math.min(Math.max(x, lower), upper));
        }
        if (!Number.isFinite(x)) return 0;
        x = withoutNegativeZero(Math.trunc(x));
        if (x >= lower && x <= upper) return x;
        x = withoutNegativeZero(x % modulus);
        if (x < 0) x += modulus;
        return signed && x >= modulus / 2 ? x - modulus : x;
    };
}

function double(V, prefix, context) {
    const x = toNumber(V);
    if (!Number.isFinite(x)) fail("is not a finite floating-point value", prefix, context);
    return x;
}

function float(V, prefix, context) {
    const x = Math.fround(double(V, prefix, context));
    if (!Number.isFinite(x)) fail("is outside the range of a single-precision floating-point value", prefix, context);
    return x;
}

// --- Texts

function DOMString(V, prefix, context, options = {}) {
    if (typeof V === "string") return V;
    if (V === null && options.treatNullAsEmptyString) return "";
    if (typeof V === "symbol") fail("is a symbol, which cannot be converted to a string", prefix, context);
    return String(V);
}

function ByteString(V, prefix, context, options) {
    const text = DOMString(V, prefix, context, options);
    for (let i = 0; i < text.length; i++) {
        if (text.charCodeAt(i) > 255) fail("is not a valid ByteString", prefix, context);
    }
    return text;
}

const USVString = (V, prefix, context, options) => DOMString(V, prefix, context, options).toWellFormed();

// --- Objects

const isShared = V => typeof SharedArrayBuffer === "function" && V instanceof SharedArrayBuffer;

function BufferSource(V, prefix, context, options = {}) {
    const refusesShared = options.allowShared === false;
    if (ArrayBuffer.isView(V)) {
        if (refusesShared && isShared(V.buffer))
            fail("is a view on a SharedArrayBuffer, which is not allowed", prefix, context);
        return V;
    }
    if (V instanceof ArrayBuffer) {
        if (refusesShared && isShared(V)) fail("is a SharedArrayBuffer, which is not allowed", prefix, context);
        return V;
    }
    if (!refusesShared && isShared(V)) return V;
    return fail("is not of type BufferSource (ArrayBuffer or ArrayBufferView)", prefix, context);
}

const unsignedLongLong = integerConverter(64, false);

const converters = {
    any: V => V,
    boolean: V => !!V,
    byte: integerConverter(8, true),
    octet: integerConverter(8, false),
    short: integerConverter(16, true),
    "unsigned short": integerConverter(16, false),
    long: integerConverter(32, true),
    "unsigned long": integerConverter(32, false),
    "long long": integerConverter(64, true),
    "unsigned long long": unsignedLongLong,
    float,
    "unrestricted float": V => Math.fround(toNumber(V)),
    double,
    "unrestricted double": toNumber,
    DOMString,
    ByteString,
    USVString,
    object: (V, prefix, context) => type(V) === "Object" ? V : fail("is not an object", prefix, context),
    DOMTimeStamp: unsignedLongLong,
    DOMHighResTimeStamp: toNumber,
    BufferSource,
    URL(V, prefix, context) {
        try {
            return load("quillmere:internal/url").toURL(V);
        } catch {
            return fail("is not of type URL", prefix, context);
        }
    },
    URLSearchParams: V => load("quillmere:internal/url").toURLSearchParams(V),
};

// --- Converters made of others

const createNullableConverter = converter => (V, ...rest) => V === null || V === undefined ? null : converter(V, ...rest);

const createSequenceConverter = converter => (V, prefix, context, options) => {
    const refuse = () => fail("can not be converted to sequence.", prefix, context);
    if (type(V) !== "Object") refuse();
    const method = V[Symbol.iterator];
    if (typeof method !== "function") refuse();
    const iterator = apply(method, V, []), array = [];
    for (let i = 0;; ++i) {
        const step = iterator.next();
        if (!isObject(step)) throw new TypeError("Iterator result is not an object");
        if (step.done) return array;
        array[i] = converter(step.value, prefix, `${context}, index ${i}`, options);
    }
};

const createFrozenArrayConverter = converter => {
    const sequence = createSequenceConverter(converter);
    return (...all) => freeze(sequence(...all));
};

const createRecordConverter = (keyConverter, valueConverter) => (V, prefix, context, options) => {
    if (type(V) !== "Object") fail("can not be converted to a record", prefix, context);
    const result = {};
    for (const key of keys(V)) {
        const convertedKey = keyConverter(key, prefix, `${context}, key`, options);
        define(result, convertedKey, valueConverter(V[key], prefix, `${context}, value for key "${key}"`, options), true);
    }
    return result;
};

const createUnionConverter = alternatives => (V, prefix, context, options) => {
    for (const alternative of alternatives) {
        if (alternative.test(V)) return alternative.convert(V, prefix, context, options);
    }
    return fail("is not a valid value for this union type", prefix, context);
};

const createPromiseConverter = converter => (V, prefix, context, options) =>
    upon(resolved(V), value => converter(value, prefix, context, options), reason => { throw reason; });

const createCallbackConverter = (_name, allowNonCallable = false) => (V, prefix, context) =>
    typeof V === "function" || (allowNonCallable && typeof V === "object" && V !== null)
        ? V : fail("is not a function", prefix, context);

const createEnumConverter = (name, values) => {
    const allowed = new SafeSet(values);
    return (V, prefix) => {
        const S = String(V);
        if (allowed.has(S)) return S;
        const before = prefix ? `${prefix}: ` : "";
        throw new TypeError(`${before}The provided value '${S}' is not a valid enum value of type ${name}`);
    };
};

function createDictionaryConverter(name, ...memberLists) {
    const members = List.from(memberLists).flat().sort((a, b) => a.key === b.key ? 0 : a.key < b.key ? -1 : 1);
    const hasRequired = members.some(member => member.required);
    const defaults = {};
    for (const { key, converter, defaultValue } of members) {
        if (defaultValue === undefined) continue;
        if (isObject(defaultValue)) {  // a fresh one each time
            defineProperty(defaults, key, {
                __proto__: null, get: () => converter(defaultValue), enumerable: true, configurable: true,
            });
        } else {
            define(defaults, key, converter(defaultValue), true);
        }
    }
    return (V, prefix, context, options) => {
        const isMissing = V === undefined || V === null;
        if (!isMissing && type(V) !== "Object") fail("can not be converted to a dictionary", prefix, context);
        const result = { ...defaults };
        if (isMissing && !hasRequired) return result;
        for (const { key, converter, required } of members) {
            const value = isMissing ? undefined : V[key];
            if (value !== undefined) {
                const where = `'${key}' of '${name}'${context ? ` (${context})` : ""}`;
                define(result, key, converter(value, prefix, where, options), true);
            } else if (required) {
                fail(`can not be converted to '${name}' because '${key}' is required in '${name}'`, prefix, context);
            }
        }
        return result;
    };
}

// --- Interfaces

const isPrototypeOf = methodOf("object_prototype", "isPrototypeOf");
const isPlatformObject = (V, prototype) =>
    typeof V === "object" && V !== null && isPrototypeOf(prototype, V);
const isBranded = (V, prototype) => isPlatformObject(V, prototype) && V[brand] === brand;

const createInterfaceConverter = (name, prototype) => (V, prefix, context) =>
    isBranded(V, prototype) ? V : fail(`is not of type ${name}`, prefix, context);

function createBranded(constructor) {
    const object = { __proto__: constructor.prototype };
    object[brand] = brand;
    return object;
}

function assertBranded(self, prototype) {
    if (!isBranded(self, prototype)) throw new TypeError("Illegal invocation");
}

export const webidl = {
    converters,
    createNullableConverter,
    createSequenceConverter,
    createRecordConverter,
    createUnionConverter,
    createPromiseConverter,
    createFrozenArrayConverter,
    createCallbackConverter,
    createEnumConverter,
    createDictionaryConverter,
    createInterfaceConverter,
    createBranded,
    assertBranded,
    configureInterface(interfaceObject) { defineClass(interfaceObject); },
    configureProperties: showMembers,
    requiredArguments: requireArguments,
    isPlatformObject,
    clampToRange: (value, min, max) => Math.min(Math.max(value, min), max),
    enforceRange(value, min, max, prefix, context) {
        if (!Number.isFinite(value)) fail("is not a finite number", prefix, context);
        if (value < min || value > max)
            fail(`is outside the accepted range of ${min} to ${max}, inclusive`, prefix, context);
        return value;
    },
    bufferSourceTypes: {
        isArrayBuffer: V => V instanceof ArrayBuffer,
        isSharedArrayBuffer: isShared,
        isArrayBufferView: V => ArrayBuffer.isView(V),
        isTypedArray: V => ArrayBuffer.isView(V) && !(V instanceof DataView),
        isDataView: V => V instanceof DataView,
    },
    convertSymbol: (V, prefix, context) => typeof V === "symbol" ? V : fail("is not a symbol", prefix, context),
    makeException,
    type,
    brand,
    illegalConstructor() { throw new TypeError("Illegal constructor"); },
};
