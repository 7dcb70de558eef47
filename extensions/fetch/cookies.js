// The cookies of a runtime (RFC 6265), in memory only. Those without a Domain go to subdomains, too.

import { List, SafeMap } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";

// As much as browsers keep. All that fits to an address goes with each request, so a server that sets others with each
// answer would have them grow for ever.
const longest = 4096, mostOfDomain = 180, most = 3000;

/// By domain, path and name.
const jar = new SafeMap();
const keyOf = ({ domain, path, name }) => `${domain}:${path}:${name}`;

const isExpired = ({ maxAge, expires, creationTime }, now) =>
    maxAge !== undefined ? now >= creationTime + maxAge * 1000 : expires !== undefined && now >= expires;

const matchesDomain = (host, domain) => host === domain || host.endsWith(`.${domain}`);
/// Whether a server may set cookies for a domain: not for all of "com", nor for the end of an IP address.
const maySetFor = (host, domain) =>
    host === domain || matchesDomain(host, domain) && domain.includes(".") && !/^[\d.]+$|^\[/.test(host);
const matchesPath = (path, prefix) =>
    path === prefix || path.startsWith(prefix) && (prefix.endsWith("/") || path[prefix.length] === "/");

const sameSites = { __proto__: null, strict: "Strict", lax: "Lax", none: "None" };

/// Older servers write 01-Jan-1970 or 01-Jan-70, and some the whole name of the day.
const readTime = text => Date.parse(text.replace(/^\w+, (\d\d)[ -](\w{3})[ -](\d\d)?(\d\d) /, (all, day, month, century, year) =>
    `Thu, ${day} ${month} ${century ?? (year < 70 ? 20 : 19)}${year} `));

/// The cookie of a Set-Cookie, also an expired one; undefined if it is malformed, too long, or not as safe as its prefix
/// says.
const parse = (text, address) => {
    const url = new URL(address), pieces = List.from(text.split(";")), pair = pieces.shift(), equals = pair.indexOf("=");
    if (equals < 0) return undefined;
    const value = pair.slice(equals + 1).trim();
    const cookie = {
        name: pair.slice(0, equals).trim(), value: /^"[^]*"$/.test(value) ? value.slice(1, -1) : value,
        domain: url.hostname, path: "/", expires: undefined, maxAge: undefined, secure: false, httpOnly: false,
        sameSite: "Lax", partitioned: false, creationTime: Date.now(),
    };
    let namesDomain = false;
    for (const piece of pieces) {
        const place = piece.indexOf("="), name = (place < 0 ? piece : piece.slice(0, place)).trim().toLowerCase();
        const given = place < 0 ? undefined : piece.slice(place + 1).trim();
        if (given === undefined) {
            if (name === "secure") cookie.secure = true;
            if (name === "httponly") cookie.httpOnly = true;
            if (name === "partitioned") cookie.partitioned = true;
        } else if (name === "domain") {
            namesDomain = true;
            const domain = given.replace(/^\./, "");
            if (maySetFor(url.hostname, domain)) cookie.domain = domain;
        } else if (name === "path") {
            cookie.path = given;
        } else if (name === "expires") {
            const time = readTime(given);
            if (!Number.isNaN(time)) cookie.expires = time;
        } else if (name === "max-age") {
            const seconds = parseInt(given, 10);
            if (!Number.isNaN(seconds)) cookie.maxAge = seconds;
        } else if (name === "samesite") {
            cookie.sameSite = sameSites[given.toLowerCase()] ?? cookie.sameSite;
        }
    }
    if (cookie.name.length + cookie.value.length > longest) return undefined;
    const isSafe = url.protocol === "https:" && cookie.secure;
    if (/^__(Secure|Host)-/.test(cookie.name) && !isSafe) return undefined;
    return cookie.name.startsWith("__Host-") && (cookie.path !== "/" || namesDomain) ? undefined : cookie;
};

export const __parseSetCookie = (text, address) => {
    const cookie = parse(text, address);
    return !cookie || isExpired(cookie, Date.now()) ? null : cookie;
};
/// Where there are too many, the oldest goes.
export const __storeCookie = cookie => {
    jar.set(keyOf(cookie), cookie);
    if (jar.size <= mostOfDomain) return;
    const neighbours = List.from(jar.values()).filter(({ domain }) => domain === cookie.domain);
    if (neighbours.length > mostOfDomain) jar.delete(keyOf(neighbours[0]));
    else if (jar.size > most) jar.delete(jar.keys().next().value);
};
export const __handleSetCookie = (text, address) => {
    const cookie = parse(text, address);
    if (!cookie) return false;
    if (isExpired(cookie, Date.now())) {  // this is how servers delete cookies
        jar.delete(keyOf(cookie));
        return false;
    }
    __storeCookie(cookie);
    return true;
};

export const __getCookiesForRequest = address => {
    const { hostname, pathname, protocol } = new URL(address), now = Date.now(), found = new List();
    for (const [key, cookie] of jar) {
        if (isExpired(cookie, now)) jar.delete(key);
        else if (matchesDomain(hostname, cookie.domain) && matchesPath(pathname, cookie.path)
            && (!cookie.secure || protocol === "https:")) found.push(cookie);
    }
    return [...found.sort((a, b) => b.path.length - a.path.length || a.creationTime - b.creationTime)];
};
export const __generateCookieHeader = address => {
    let text = null;
    for (const { name, value } of List.from(__getCookiesForRequest(address))) {
        text = `${text === null ? "" : `${text}; `}${name}=${value}`;
    }
    return text;
};

export const __getAllCookies = () => [...jar.values()];
export const __clearAllCookies = () => jar.clear();
export const __clearCookiesForDomain = domain => {
    for (const [key, cookie] of jar) if (matchesDomain(domain, cookie.domain)) jar.delete(key);
};
export const __cleanupExpiredCookies = () => {
    const now = Date.now();
    for (const [key, cookie] of jar) if (isExpired(cookie, now)) jar.delete(key);
};
