// The CORS protocol and filtered responses of the Fetch Standard, on the records of fetch. A server program has no
// origin, so fetch() itself filters nothing; these are for programs that answer or check for pages.

import { copyList, findHeader, lowerName } from "quillmere:internal/fetch/headers";
import { List, SafeSet } from "quillmere:internal/kit";

const { encodeText } = import.meta.native;

const safeRequestHeaders = new SafeSet(["accept", "accept-language", "content-language", "content-type"]);
const safeResponseHeaders = new SafeSet([
    "cache-control", "content-language", "content-length", "content-type", "expires", "last-modified", "pragma",
]);
const safeTypes = new SafeSet(["application/x-www-form-urlencoded", "multipart/form-data", "text/plain"]);
const secretResponseHeaders = new SafeSet(["set-cookie", "set-cookie2"]);
export const CORS_NON_WILDCARD_REQUEST_HEADERS = new Set(["authorization"]);

/// The value of the first header of a name.
const first = (list, name) => findHeader(list, name)?.[1];
const items = text => text === undefined ? new List() : List.from(text.split(",")).map(item => item.trim());

export const isCORSSafelistedMethod = method => /^(GET|HEAD|POST)$/i.test(method);
export const isCORSSafelistedRequestHeader = (name, value) => {
    const lowered = lowerName(name);
    if (!safeRequestHeaders.has(lowered)) return false;
    if (lowered === "content-type") return safeTypes.has(value.toLowerCase().split(";", 1)[0].trim());
    return encodeText(value).length <= 128;
};
export const isCORSSafelistedResponseHeader = name => safeResponseHeaders.has(name.toLowerCase());

export const extractCORSExposedHeaderNames = list => {
    const names = new Set();
    for (const [name, value] of List.from(list)) {
        if (lowerName(name) !== "access-control-expose-headers") continue;
        for (const item of items(value)) if (item !== "*") names.add(item.toLowerCase());
    }
    return names;
};

const writeOrigin = origin => origin !== null && typeof origin === "object" && "protocol" in origin && "host" in origin
    ? `${origin.protocol}//${origin.host}` : `${origin}`;

export const corsCheck = (request, response) => {
    const allowed = first(response.headersList, "access-control-allow-origin");
    if (allowed === undefined) return false;
    const withCredentials = request.credentialsMode === "include";
    if (!withCredentials && allowed === "*") return true;
    if (writeOrigin(request.origin) !== allowed) return false;
    return !withCredentials || first(response.headersList, "access-control-allow-credentials") === "true";
};

export const corsPreflightCheck = (request, response) => {
    const method = request.method.toUpperCase();
    const methods = items(first(response.headersList, "access-control-allow-methods")).map(item => item.toUpperCase());
    if (!methods.includes(method) && !isCORSSafelistedMethod(method)) return false;
    const names = items(first(response.headersList, "access-control-allow-headers")).map(item => item.toLowerCase());
    return List.from(request.headersList).every(([name, value]) => {
        const lowered = lowerName(name);
        if (names.includes(lowered)) return true;
        if (CORS_NON_WILDCARD_REQUEST_HEADERS.has(lowered)) return false;
        return names.includes("*") || isCORSSafelistedRequestHeader(name, value);
    });
};

export const createCORSPreflightRequest = request => {
    const headersList = [["Accept", "*/*"], ["Access-Control-Request-Method", request.method]];
    const unsafe = List.from(request.headersList).filter(([name, value]) => !isCORSSafelistedRequestHeader(name, value));
    if (unsafe.length) {
        headersList[2] = ["Access-Control-Request-Headers", unsafe.map(([name]) => name.toLowerCase()).join(", ")];
    }
    const { url, currentURL, mode, origin, referrer, referrerPolicy, initiator, destination, priority } = request;
    return {
        method: "OPTIONS", url, currentURL, headersList, mode, credentials: request.credentialsMode, cache: "no-store",
        redirect: "manual", origin, referrer, referrerPolicy, initiator, destination, priority,
    };
};

// --- Filtered responses: what a page may see. The whole stays in `internalResponse`.

const filtered = (response, type, keeps) => {
    const headersList = [];
    for (const pair of copyList(response.headersList)) {
        if (keeps(lowerName(pair[0]))) headersList[headersList.length] = pair;
    }
    return { ...response, type, headersList, internalResponse: response };
};
const isPublic = name => !secretResponseHeaders.has(name);

export const createBasicFilteredResponse = response => filtered(response, "basic", isPublic);
export const createCORSFilteredResponse = response => {
    const exposed = extractCORSExposedHeaderNames(response.headersList);
    const exposesAll = List.from(response.headersList)
        .some(([name, value]) => lowerName(name) === "access-control-expose-headers" && value.includes("*"));
    return filtered(response, "cors",
        name => safeResponseHeaders.has(name) || exposed.has(name) || exposesAll && isPublic(name));
};
const hidden = (response, type, urlList, url) =>
    ({ type, urlList, url, status: 0, statusText: "", headersList: [], body: null, internalResponse: response });
export const createOpaqueFilteredResponse = response => hidden(response, "opaque", [], "");
export const createOpaqueRedirectFilteredResponse = response =>
    hidden(response, "opaqueredirect", response.urlList ?? [], response.url ?? "");

export const filterResponse = (response, request) => {
    if (response.internalResponse) return response;
    switch (request.responseTainting) {
        case "basic": return createBasicFilteredResponse(response);
        case "cors": return createCORSFilteredResponse(response);
        case "opaque": return createOpaqueFilteredResponse(response);
        default: return response;
    }
};
