// The HTTP/1.1 client of fetch: one exchange with a server, perhaps through a proxy. A connection belongs to the
// exchange, then to the body of the answer, then to the pool or to nobody; each hands it on or closes it, whatever
// happens.

import { piecesOf, toError } from "quillmere:internal/fetch/body";
import {
    canStream, codingsOf, decodeAll, decodeError, headersOfBody, isChunked, isKnown,
} from "quillmere:internal/fetch/codings";
import { connect, leave, proxyFor, serverOf, takeIdle } from "quillmere:internal/fetch/connections";
import { getHeader, lowerName } from "quillmere:internal/fetch/headers";
import { hasNoBody } from "quillmere:internal/fetch/response";
import { List, upon } from "quillmere:internal/kit";

const {
    httpArrived, httpBody, httpClose, httpFields, httpNextResponse, httpSend, httpSendChunk, httpWhole, ops, streamOpen,
} = import.meta.native;

const longestStored = 1024 * 1024;  // longer bodies are streamed, and not cached

/// What an abort ends: the connection in use, and with it all that waits for it.
export class Control {
    id = undefined;
    aborted = false;
    reason = undefined;   // why it was ended from here
    stop = undefined;     // stops listening to the signal
    upload = undefined;   // the stream that is sent or will be
    sending = undefined;  // a promise, while the server has not taken all of the request
    unsent = undefined;   // why it has not; it may have answered before
    refused = false;      // whether it needs no more of the request: its answer is an error, or names who shall get it
    end() {
        this.stop?.();
        this.stop = undefined;
    }
    /// Closes the connection in use. The next one may follow a redirect.
    close(reason) {
        if (this.id !== undefined) httpClose(this.id);
        this.upload?.cancel(reason);
    }
    abort(reason) {
        this.aborted = true;
        this.reason = reason;
        this.close(reason);
        this.end();
    }
}

// --- Requests

/// Frees the connection behind an answer, once the server has taken all of the request that it needs, too.
const release = (control, key) => {
    const { id, sending } = control;
    if (!sending) {
        control.id = undefined;  // it may be another's soon, and an answer can be cancelled behind its end
        return leave(id, key);
    }
    if (control.refused) return control.close();
    upon(sending, () => httpClose(id));
};

const writeRequest = (request, body, via, keep) => {
    const url = request.currentURL, plainProxy = via && url.protocol === "http:";
    const target = plainProxy ? url.href.replace(/#.*/s, "") : `${url.pathname}${url.search}`;
    let text = `${request.method} ${target} HTTP/1.1\r\nHost: ${url.host}\r\n`;
    const given = { __proto__: null };
    for (const [name, value] of List.from(request.headersList)) {
        const lowered = lowerName(name);
        // The host is that of the URL, and the length that of the body. A script may have copied others from elsewhere, and
        // behind a wrong length, the server would read the rest as another request.
        if (lowered === "host" || lowered === "content-length" || lowered === "transfer-encoding") continue;
        if (/[\r\n]/.test(name) || /[\r\n]/.test(value)) continue;
        given[lowered] = true;
        text += `${name}: ${value}\r\n`;
    }
    if (plainProxy) text += via.login;
    if (!given.accept) text += "Accept: */*\r\n";
    if (!given["user-agent"]) text += `User-Agent: Quillmere/${ops.internal_get_version?.() ?? "0.0.0"}\r\n`;
    if (request.streamingUpload) {
        text += "Transfer-Encoding: chunked\r\n";
    } else if (body?.length || /^(POST|PUT|PATCH)$/.test(request.method)) {
        text += `Content-Length: ${body?.length ?? 0}\r\n`;
    }
    if (!given.connection) text += `Connection: ${keep ? "keep-alive" : "close"}\r\n`;
    return `${text}\r\n`;
};

const sendStream = async (control, body) => {
    const { id } = control, pieces = control.upload = piecesOf(body);
    try {
        for (let bytes; (bytes = await pieces.pull()) !== undefined;) await httpSendChunk(id, bytes);
        await httpSendChunk(id);
    } catch (error) {
        pieces.cancel(error);
        throw error;
    } finally {
        control.upload = undefined;
    }
};

/// Sends what is left of a request while its answer is read: some servers answer while they read, and take no more until
/// somebody takes that.
const sendRest = async (control, sending, stream) => {
    try {
        await sending;
        if (stream) await sendStream(control, stream);
    } catch (error) {
        if (typeof error === "string") {
            control.unsent = error;
        } else {
            control.reason = error ?? new Error("The stream of the body has failed");
            httpClose(control.id);
        }
    }
    control.sending = undefined;
};

// --- Answers

/// A response whose body nobody reads keeps its connection until the collector finds the origin, and until the server has
/// taken all of the request that it needs.
const forgotten = new FinalizationRegistry(async control => {
    if (!control.refused) await control.sending;
    control.close();
    control.end();
});

/// The body of an answer while it arrives.
class Arriving {
    #control;
    #coding;
    #key;
    #isCancelled = false;
    constructor(control, coding, key) {
        this.#control = control;
        this.#coding = coding;
        this.#key = key;
        forgotten.register(this, control, this);
    }
    #end() {
        forgotten.unregister(this);
        release(this.#control, this.#key);
        this.#control.end();
    }
    #fail = reason => {
        if (this.#isCancelled) return;
        this.drop(reason);
        this.#control.end();
        throw this.#control.reason ?? toError(reason);
    };
    pull() {
        return upon(httpBody(this.#control.id, this.#coding), bytes => {
            if (bytes.length) return bytes;
            this.#end();
        }, this.#fail);
    }
    whole() {
        return upon(httpWhole(this.#control.id, Infinity, this.#coding), bytes => {
            this.#end();
            return bytes;
        }, this.#fail);
    }
    cancel(reason) {
        this.#isCancelled = true;
        this.drop(reason);
        this.#control.end();
    }
    /// Waits until the server has taken all of the request that it needs, or has ended the connection. What it sends is
    /// read meanwhile: closing with unread input would reset the connection, and what is still on its way would be lost.
    async finishSending() {
        const control = this.#control, { id } = control;
        if (!control.sending || control.refused) return;
        const readOn = async () => {
            while ((await httpBody(id)).length) {}
            await httpNextResponse(id, false);  // there is none, so this fails at the end
        };
        upon(readOn(), () => {}, () => httpClose(id));
        await control.sending;
        httpClose(id, true);
    }
    /// Ends the body of an answer that leads elsewhere: an abort is still to be heard.
    drop(reason) {
        forgotten.unregister(this);
        this.#control.close(reason);
    }
}

/// The rest of a body, decoded; undefined when it is longer than `most`.
const readWhole = (id, most, coding) => upon(httpWhole(id, most, coding), bytes => bytes, reason => {
    throw `${reason}`.startsWith("content decode failed") ? decodeError(reason) : reason;
});

/// Reads the answer as far as it has to be. `mayStore(status, list)` says whether the cache wants all of the body, if
/// that is short.
const readAnswer = async (control, toHead, key, mayStore) => {
    const { id } = control;
    const [status, statusText, lines] = await httpNextResponse(id, toHead);
    const received = httpFields(lines);
    control.refused = status >= 400 || status === 307 || status === 308;
    if (/close/i.test(getHeader(received, "connection"))) key = undefined;
    const answer = (headersList, body) => ({ status, statusText, headersList, body });
    const answerWhole = (headersList, body) => {
        release(control, key);
        return answer(headersList, body);
    };
    if (toHead || hasNoBody(status)) {
        httpArrived(id);  // there is no body: this frees the connection
        return answerWhole(received, null);
    }

    const codings = codingsOf(received), decodes = codings.length > 0 && codings.every(isKnown);
    const coding = decodes && codings.length === 1 && canStream(codings[0]) ? codings[0] : undefined;
    const arrived = httpArrived(id, coding);
    if (decodes && coding === undefined) {
        const body = decodeAll(arrived ?? await httpWhole(id, Infinity), codings);
        return answerWhole(headersOfBody(received, true, body.length), body);
    }
    const isAsSent = coding === undefined && !isChunked(received);
    if (isAsSent && arrived) return answerWhole(received, arrived);  // the usual short answer
    const isShort = !(getHeader(received, "content-length") > longestStored);
    if (isShort && mayStore(status, received)) {
        const body = arrived ?? await readWhole(id, longestStored, coding);
        if (body) return answerWhole(isAsSent ? received : headersOfBody(received, decodes, body.length), body);
    }
    const headersList = isAsSent ? received : headersOfBody(received, decodes);
    return arrived ? answerWhole(headersList, arrived) : answer(headersList, new Arriving(control, coding, key));
};

/// One exchange: {status, statusText, headersList, body}, the body being null, bytes or an origin of bytes. `control`
/// ends it on an abort, and is told when the connection is no longer needed.
export const exchange = async (request, bytes, control, mayStore) => {
    const { currentURL: url, method } = request, via = proxyFor(url);
    const keeps = !via && method === "GET" && !bytes?.length && !request.streamingUpload;
    const key = keeps ? serverOf(url) : undefined;
    const head = writeRequest(request, bytes, via, keeps), stream = request.streamingUpload && request.bodyInner;
    if (control.sending) await control.sending;  // to the server that has redirected; its connection is closed
    if (control.aborted) throw control.reason;
    for (let idle = keeps ? takeIdle(key) : undefined; ; idle = undefined) {
        control.unsent = undefined;
        try {
            const id = control.id = idle ?? streamOpen();
            if (idle === undefined) await connect(id, url, via);
            const sending = httpSend(id, head, bytes);
            if (sending && idle !== undefined) await sending;
            else if (sending || stream) control.sending = sendRest(control, sending, stream);
            const answer = await readAnswer(control, method === "HEAD", key, mayStore);
            if (control.sending && !answer.body?.pull) await control.sending;
            if (control.reason !== undefined) throw control.reason;
            return answer;
        } catch (error) {
            if (control.id !== undefined) httpClose(control.id);
            // The server may have closed an idle connection just now.
            if (idle !== undefined && !control.aborted) continue;
            throw control.reason ?? toError(control.unsent ?? error);
        }
    }
};
