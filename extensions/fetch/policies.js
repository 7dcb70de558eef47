// What may stop an answer: Cross-Origin-Resource-Policy, mixed content, and the digests that a request expects.

import { lowerName } from "quillmere:internal/fetch/headers";
import { List, load, report } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";

const { digest, toBase64 } = import.meta.native;

const parse = text => {
    try {
        return new URL(text);
    } catch {
        return undefined;
    }
};

// --- Cross-Origin-Resource-Policy

const isSameHost = (a, b) => a.protocol === b.protocol && a.hostname === b.hostname && a.port === b.port;

/// The last two labels of a name: there is no public suffix list here.
const siteOf = host => {
    if (/^\d+\.\d+\.\d+\.\d+$/.test(host) || host.startsWith("[")) return host;
    return /[^.]*\.?[^.]*$/.exec(host)[0];
};

const policyOf = response => {
    const policies = List.from(response.headersList).filter(([name]) => lowerName(name) === "cross-origin-resource-policy");
    const policy = policies.length === 1 ? policies[0][1] : "";
    return /^(same-origin|same-site|cross-origin)$/.test(policy) ? policy : undefined;
};

export const __corpInternalCheck = (origin, embedderPolicy, response, forNavigation) => {
    if (forNavigation && embedderPolicy === "unsafe-none") return true;
    let policy = policyOf(response);
    const fallsBack = embedderPolicy === "require-corp"
        || embedderPolicy === "credentialless" && (response.requestIncludesCredentials || forNavigation);
    if (policy === undefined && fallsBack) policy = "same-origin";
    if (policy === undefined || policy === "cross-origin") return true;
    const from = parse(origin), to = parse(response.url);
    if (!from || !to) return false;
    if (isSameHost(from, to)) return true;
    if (policy === "same-origin" || siteOf(from.hostname) !== siteOf(to.hostname)) return false;
    return from.protocol === "https:" || to.protocol !== "https:";
};
export const __corpCheck = (request, response) => {
    const { origin } = request;
    return !origin || origin === "client" || __corpInternalCheck(origin, "unsafe-none", response, false);
};

// --- Mixed content: a secure page asks for something that isn't

const isSecure = url => /^(https|wss|file|data|blob|about):$/.test(parse(url)?.protocol);
const checkMixedContent = (request, url) => {
    const isRestricted = /^(https|wss):\/\//.test(request.client?.origin ?? "");
    return !isRestricted || isSecure(url) || request.destination === "document" ? "allowed" : "blocked";
};
export const __shouldFetchingRequestBeBlockedAsMixedContent = request => checkMixedContent(request, request.url);
export const __shouldResponseToRequestBeBlockedAsMixedContent = (request, response) =>
    checkMixedContent(request, response.url);

// --- Subresource Integrity

/// Digests may also be written in the alphabet for URLs: passed over, they would protect nothing.
const parseIntegrity = text => {
    const entries = new List();
    for (const expression of text.trim().split(/\s+/)) {
        const [, algorithm, value] = /^(sha256|sha384|sha512)-([\w+/-]+=*)(?:\?|$)/i.exec(expression) ?? [];
        if (!value) continue;
        entries.push({ algorithm: algorithm.toLowerCase(), value: value.replaceAll("-", "+").replaceAll("_", "/") });
    }
    const strongest = ["sha512", "sha384", "sha256"].find(name => entries.some(entry => entry.algorithm === name));
    return entries.filter(entry => entry.algorithm === strongest);
};
const digestText = (algorithm, body) => toBase64(digest(algorithm.replace("sha", "SHA-"), body ?? new Uint8Array(0)));

export const __doesResponseMatchIntegrityMetadata = async ({ integrity }, { body, type }) => {
    const entries = parseIntegrity(integrity ?? "");
    if (entries.length === 0) return true;
    if (type !== "basic" && type !== "cors") {
        const { console } = load("quillmere:internal/console");
        console.warn("SRI: Resource not eligible for integrity validation (CORS required for cross-origin resources)");
        return false;
    }
    const found = digestText(entries[0].algorithm, body);
    if (entries.some(entry => entry.value === found)) return true;
    if (body?.length) report("SRI: Integrity validation failed. Expected hash does not match computed hash.");
    return false;
};
