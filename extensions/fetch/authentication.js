// HTTP authentication (RFC 7617, RFC 7616): what servers ask for, and what answers them. Credentials are kept in memory
// only, by origin and realm, and only scripts put them there.

import { List, load, report, SafeMap } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";

const { btoa, digest, encodeText, fillRandom } = import.meta.native;

// --- Challenges

/// Splits a text at commas outside of quotation marks, if `next`, a sticky expression, matches behind them.
const splitAtCommas = (text, next) => {
    const pieces = new List();
    let start = 0, quoted = false;
    for (let i = 0; i < text.length; i++) {
        if (text[i] === '"') quoted = !quoted;
        if (text[i] !== "," || quoted) continue;
        next.lastIndex = i + 1;
        if (!next.test(text)) continue;
        pieces.push(text.slice(start, i));
        start = i + 1;
    }
    pieces.push(text.slice(start));
    return pieces;
};

const parseChallenge = text => {
    const blank = text.indexOf(" ");
    if (blank < 0) return { scheme: text.toLowerCase() };
    const values = { __proto__: null };
    for (const parameter of splitAtCommas(text.slice(blank), /(?:)/y)) {
        const equals = parameter.indexOf("=");
        if (equals < 0) continue;
        const name = parameter.slice(0, equals).trim().toLowerCase();
        values[name] = parameter.slice(equals + 1).replaceAll('"', "").trim();
    }
    const { realm, charset, domain, nonce, opaque, stale, algorithm, userhash, qop } = values;
    return {
        scheme: text.slice(0, blank).toLowerCase(), realm, charset, domain, nonce, opaque, algorithm,
        stale: stale?.toLowerCase() === "true", userhash: userhash?.toLowerCase() === "true",
        qop: qop?.split(",").map(value => value.trim()),
    };
};
/// A word with a capital behind a comma begins the next challenge.
export const __parseAuthChallenges = text => {
    const challenges = [];
    for (const piece of splitAtCommas(text, /\s*[A-Z]/y)) {
        if (piece.trim()) challenges[challenges.length] = parseChallenge(piece.trim());
    }
    return challenges;
};

// --- Answers

export const __generateBasicAuth = (username, password) => `Basic ${btoa(`${username}:${password}`)}`;

const toHex = bytes => {
    let text = "";
    for (let i = 0; i < bytes.length; i++) text += bytes[i].toString(16).padStart(2, "0");
    return text;
};
/// The hash function of an algorithm, from text to text; undefined for those that aren't safe any more.
const hashFor = algorithm => {
    if (algorithm === "SHA-256" || algorithm === "SHA-512") return text => toHex(digest(algorithm, encodeText(text)));
    if (algorithm === "MD5") load("quillmere:internal/console").console.warn("MD5 not supported in Web Crypto API");
    else report("Unsupported digest algorithm:", algorithm);
};

export const __generateDigestAuth = async (username, password, challenge, request, count = "00000001") => {
    const { realm, nonce, opaque } = challenge;
    if (!nonce || !realm) {
        report("Digest auth: Missing required nonce or realm");
        return null;
    }
    const algorithm = challenge.algorithm?.toUpperCase() ?? "MD5", hash = hashFor(algorithm);
    if (!hash) {
        report("Digest auth: Failed to compute response hash");
        return null;
    }
    const { pathname, search } = new URL(request.url), uri = pathname + search;
    const random = new Uint8Array(16);
    fillRandom(random);
    const clientNonce = toHex(random);
    const qop = challenge.qop && (challenge.qop.includes("auth") ? "auth" : challenge.qop[0]);
    const secret = hash(`${username}:${realm}:${password}`), what = hash(`${request.method}:${uri}`);
    const response = hash(qop ? `${secret}:${nonce}:${count}:${clientNonce}:${qop}:${what}` : `${secret}:${nonce}:${what}`);
    let text = `Digest username="${username}", realm="${realm}", nonce="${nonce}", uri="${uri}", response="${response}"`
        + `, algorithm=${algorithm}`;
    if (qop) text += `, qop=${qop}, nc=${count}, cnonce="${clientNonce}"`;
    return opaque === undefined ? text : `${text}, opaque="${opaque}"`;
};

// --- Credentials

const credentials = new SafeMap();

export const __storeCredentials = (origin, realm, username, password) => {
    credentials.set(`${origin}:${realm}`, { username, password, realm, origin });
};
export const __getStoredCredentials = (origin, realm) => credentials.get(`${origin}:${realm}`) ?? null;
export const __clearAllCredentials = () => credentials.clear();
export const __clearCredentialsForOrigin = origin => {
    for (const [key, each] of credentials) if (each.origin === origin) credentials.delete(key);
};

const choose = challenges => {
    const withDigest = algorithm => challenges.find(each =>
        each.scheme === "digest" && (each.algorithm?.toUpperCase() ?? "MD5") === algorithm);
    return withDigest("SHA-512") ?? withDigest("SHA-256") ?? withDigest("MD5")
        ?? challenges.find(({ scheme }) => scheme === "basic");
};

/// The answer to a response of status 401; null when there is none.
export const __handleAuthentication = async (request, { headers }) => {
    const text = headers["www-authenticate"] ?? headers["WWW-Authenticate"];
    const challenge = text && choose(List.from(__parseAuthChallenges(text)));
    if (!challenge) return null;
    const known = __getStoredCredentials(new URL(request.url).origin, challenge.realm ?? "default");
    if (!known) return null;
    const { username, password } = known;
    return challenge.scheme === "basic" ? __generateBasicAuth(username, password)
        : __generateDigestAuth(username, password, challenge, request);
};
