// The connections of fetch: to servers, perhaps through a proxy, and those that wait for another request.

import { __poolAcquire, evictOldest, keepIdle } from "quillmere:internal/fetch/pool";
import { URL } from "quillmere:internal/url";

const {
    btoa, httpClose, httpIsFree, httpNextResponse, httpSend, httpUnread, ops, streamConnect, streamStartTls,
} = import.meta.native;

const mostIdle = 100;

const withoutBrackets = host => host.replace(/^\[|\]$/g, "");
/// Where a URL leads. Its parts are read once: a URL works them out at each look.
export const placeOf = url => {
    const { protocol, hostname, port } = url;
    return { protocol, hostname, port: +port || (protocol === "https:" ? 443 : 80) };
};

const decodePercent = text => {
    try {
        return decodeURIComponent(text);
    } catch {  // a password with a plain "%"
        return text;
    }
};
/// Its {place, login}, or null where the server is asked directly.
export const proxyFor = ({ protocol, hostname, port }) => {
    const text = ops.internal_fetch_resolve_proxy(protocol, withoutBrackets(hostname), port);
    if (!text) return null;
    let proxy;
    try {
        proxy = new URL(text.includes("://") ? text : `http://${text}`);  // "localhost:3128" is usual
    } catch {
        return null;
    }
    const { username, password } = proxy;
    if (!username && !password) return { place: placeOf(proxy), login: "" };
    const login = btoa(`${decodePercent(username)}:${decodePercent(password)}`);
    return { place: placeOf(proxy), login: `Proxy-Authorization: Basic ${login}\r\n` };
};

/// Has a proxy open a tunnel to the host, and encrypts it.
const openTunnel = async (id, { hostname, port }, login) => {
    const authority = `${hostname}:${port}`;
    await httpSend(id, `CONNECT ${authority} HTTP/1.1\r\nHost: ${authority}\r\n${login}\r\n`);
    let status;
    try {
        [status] = await httpNextResponse(id, true);
    } catch {
        throw new Error("Proxy closed connection during CONNECT");
    }
    if (status < 200 || status > 299) throw new Error(`Proxy CONNECT failed with HTTP ${status}`);
    httpUnread(id);
    await streamStartTls(id, { serverName: withoutBrackets(hostname) });
};

/// Connects what streamOpen() has made, so that an abort can close it meanwhile.
export const connect = async (id, place, via) => {
    const next = via ? via.place : place, host = withoutBrackets(next.hostname);
    const tls = next.protocol === "https:" ? { serverName: host } : undefined;
    while (true) {
        try {
            await streamConnect(id, host, next.port, tls);
            break;
        } catch (error) {
            const oldest = `${error}`.startsWith("Too many open files") ? evictOldest(0) : undefined;
            if (oldest === undefined) throw error;
            httpClose(oldest);
        }
    }
    if (via && place.protocol === "https:") await openTunnel(id, place, via.login);
};

/// What the pool knows a server by.
export const serverAt = ({ protocol, hostname, port }) => `${protocol}//${hostname}:${port}`;
/// A connection that still works, or undefined.
export const takeIdle = server => {
    for (let id; (id = __poolAcquire(server)) !== null;) {
        if (httpIsFree(id)) return id;
        httpClose(id);
    }
};
/// Who asks for many things at once will need all these connections again: new ones take time, and each that is closed
/// holds its port for a minute more.
export const leave = (id, server) => {
    if (server === undefined || !httpIsFree(id) || !keepIdle(server, id)) return httpClose(id);
    const oldest = evictOldest(mostIdle);
    if (oldest !== undefined) httpClose(oldest);
};
