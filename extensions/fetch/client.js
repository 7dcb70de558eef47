// The HTTP/1.1 client of fetch. An exchange with a server goes like this:
//
//     1. The head is sent, on an idle connection of that server or a new one (connections.js).
//     2. The body follows. What the system doesn't take at once goes out while the answer is read: some servers answer while
//        they read, and take no more until somebody takes that.
//     3. The answer comes whole, or its head first and its body as somebody asks for it.
//     4. It ends behind its answer, but not before its request: a server that has answered early still gets the rest, unless
//        it needs no more, or takes nothing for too long. Then another request may have the connection, or it closes.

import { piecesOf, toError } from "quillmere:internal/fetch/body";
import {
    canStream, codingsOf, decodeAll, decodeError, headersOfBody, isChunked, isKnown,
} from "quillmere:internal/fetch/codings";
import { connect, leave, placeOf, proxyFor, serverAt, takeIdle } from "quillmere:internal/fetch/connections";
import { getHeader, lowerName } from "quillmere:internal/fetch/headers";
import { hasNoBody } from "quillmere:internal/fetch/response";
import { List, upon } from "quillmere:internal/kit";

const {
    httpArrived, httpBody, httpClose, httpFields, httpNextResponse, httpSend, httpSendChunk, httpWhole, ops,
    streamLimitPatience, streamOpen,
} = import.meta.native;

const longestStored = 1024 * 1024;  // longer bodies are streamed, and not cached
const patience = 10_000;            // in ms, with a server that has answered and takes nothing more of the request

/// What an abort ends: all that a fetch does. Redirects lead it from one exchange to the next.
export class Control {
    exchange = undefined;  // the present one
    upload = undefined;    // the stream that is sent or will be
    reason = undefined;    // why the script has ended it: by an abort, or with a stream that fails
    stop = undefined;      // stops listening to the signal
    abort(reason) {
        this.reason = reason;
        this.close(reason);
        this.end();
    }
    /// Closes the connection in use. The next one may follow a redirect.
    close(reason) {
        if (this.exchange) httpClose(this.exchange.id);
        this.upload?.cancel(reason);
    }
    /// From now on, there is nothing to abort.
    end() {
        this.stop?.();
        this.stop = undefined;
    }
}

// --- Requests

const writeRequest = (request, body, via, stays) => {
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
    if (!given.connection) text += `Connection: ${stays ? "keep-alive" : "close"}\r\n`;
    return `${text}\r\n`;
};

/// A request and its answer on one connection.
class Exchange {
    control;
    id;
    server;               // whose next requests may have the connection; undefined: it closes
    sending = undefined;  // a promise, while the server has not taken all of the request
    unsent = undefined;   // why it never will; it may have answered before
    refused = false;      // whether it needs no more of it: its answer is an error, or names who shall get the request
    isLong = false;       // the system may still be sending it when all was taken
    constructor(control, id, server) {
        this.control = control;
        this.id = id;
        this.server = server;
    }

    send(head, bytes, stream) {
        const sending = httpSend(this.id, head, bytes);
        this.isLong = Boolean(bytes?.length > 65536 || stream);
        if (sending || stream) this.sending = this.sendRest(sending, stream);
    }
    async sendRest(sending, stream) {
        try {
            await sending;
            if (stream) await this.sendStream(stream);
        } catch (error) {
            if (typeof error === "string") this.unsent = error;  // about the connection
            else this.control.abort(error ?? new Error("The stream of the body has failed"));
        }
        this.sending = undefined;
    }
    async sendStream(stream) {
        const { control, id } = this, pieces = control.upload = piecesOf(stream);
        try {
            for (let bytes; (bytes = await pieces.pull()) !== undefined;) await httpSendChunk(id, bytes);
            await httpSendChunk(id);
        } catch (error) {
            pieces.cancel(error);
            throw error;
        } finally {
            control.upload = undefined;
        }
    }
    /// Waits until the server has taken all of the request that it needs, or will never do so.
    async finishSending() {
        if (this.refused) this.control.close();
        else streamLimitPatience(this.id, patience);
        await this.sending;
        if (this.control.reason !== undefined) throw this.control.reason;
    }

    /// Ends behind the whole answer. That may have come just before the stream of the body failed.
    async end() {
        if (this.sending || this.control.reason !== undefined) await this.finishSending();
        this.control.exchange = undefined;  // the connection may soon be another's
        leave(this.id, this.server);
    }
    /// Ends before the answer does. Closing with unread input resets the connection, and the end of a request that is still
    /// on its way would be lost. A short one has arrived, and a thousand that waited for their servers would take all
    /// descriptors.
    async leaveAnswer() {
        if (this.sending) await this.finishSending();
        httpClose(this.id, this.isLong && !this.refused);
    }
}

// --- Answers

/// A response whose body nobody reads keeps its connection until the collector finds that.
const forgotten = new FinalizationRegistry(exchange => {
    upon(exchange.leaveAnswer(), () => exchange.control.end());
});

/// The body of an answer while it arrives: an origin, see body.js.
class Arriving {
    #exchange;
    #coding;
    #isCancelled = false;
    constructor(exchange, coding) {
        this.#exchange = exchange;
        this.#coding = coding;
        forgotten.register(this, exchange, this);
    }
    async #end(all) {
        forgotten.unregister(this);
        await this.#exchange.end();
        this.#exchange.control.end();
        return all;
    }
    #fail = reason => {
        if (this.#isCancelled) return;
        this.cancel(reason);
        throw this.#exchange.control.reason ?? toError(reason);
    };
    pull() {
        return upon(httpBody(this.#exchange.id, this.#coding), bytes => bytes.length ? bytes : this.#end(), this.#fail);
    }
    whole() {
        return upon(httpWhole(this.#exchange.id, Infinity, this.#coding), all => this.#end(all), this.#fail);
    }
    cancel(reason) {
        this.#isCancelled = true;
        forgotten.unregister(this);
        this.#exchange.control.close(reason);
        this.#exchange.control.end();
    }
    /// Passes over the body of an answer that leads elsewhere. The server still gets what it needs of the request, and an
    /// abort is still heard.
    async pass() {
        const exchange = this.#exchange, { id } = exchange;
        forgotten.unregister(this);
        const readOn = async () => {
            while ((await httpBody(id)).length) {}
        };
        if (exchange.sending) upon(readOn());  // it may take no more until somebody takes its answer
        await exchange.leaveAnswer();
    }
}

/// The rest of a body, decoded; undefined when it is longer than `most`.
const readWhole = (id, most, coding) => upon(httpWhole(id, most, coding), bytes => bytes, reason => {
    throw `${reason}`.startsWith("content decode failed") ? decodeError(reason) : reason;
});

/// Whether a redirect asks for the same request elsewhere, with its body, and not for a GET.
export const asksAgain = (status, method) =>
    status === 307 || status === 308 || (status === 301 || status === 302) && method !== "POST";

/// The answer as far as it has to be read: its body is null, bytes, or still Arriving. `mayStore(status, list)` says whether
/// the cache wants all of it, if that is short.
const readAnswer = async (exchange, method, mayStore) => {
    const { id } = exchange, toHead = method === "HEAD";
    const [status, statusText, lines] = await httpNextResponse(id, toHead);
    const received = httpFields(lines);
    exchange.refused = status >= 400 || asksAgain(status, method);
    if (/close/i.test(getHeader(received, "connection"))) exchange.server = undefined;
    const answer = (headersList, body) => ({ status, statusText, headersList, body });
    if (toHead || hasNoBody(status)) {
        httpArrived(id);  // there is no body: this frees the connection
        return answer(received, null);
    }

    const codings = codingsOf(received), decodes = codings.length > 0 && codings.every(isKnown);
    const coding = decodes && codings.length === 1 && canStream(codings[0]) ? codings[0] : undefined;
    const arrived = httpArrived(id, coding);
    if (decodes && coding === undefined) {
        const body = decodeAll(arrived ?? await httpWhole(id, Infinity), codings);
        return answer(headersOfBody(received, true, body.length), body);
    }
    const isAsSent = coding === undefined && !isChunked(received);
    if (isAsSent && arrived) return answer(received, arrived);  // the usual short answer
    const isShort = !(getHeader(received, "content-length") > longestStored);
    if (isShort && mayStore(status, received)) {
        const body = arrived ?? await readWhole(id, longestStored, coding);
        if (body) return answer(isAsSent ? received : headersOfBody(received, decodes, body.length), body);
    }
    return answer(isAsSent ? received : headersOfBody(received, decodes), arrived ?? new Arriving(exchange, coding));
};

// --- Both

/// Asks the server of the request, and answers {status, statusText, headersList, body}: see readAnswer(). `bytes`: the body,
/// unless that is a stream or there is none.
export const exchange = async (request, bytes, control, mayStore) => {
    const { method } = request, place = placeOf(request.currentURL), via = proxyFor(place);
    const stream = request.streamingUpload ? request.bodyInner : undefined;
    const stays = !via && method === "GET" && !bytes?.length && !stream;
    const head = writeRequest(request, bytes, via, stays), server = stays ? serverAt(place) : undefined;
    if (control.reason !== undefined) throw control.reason;
    for (let idle = stays ? takeIdle(server) : undefined; ; idle = undefined) {
        const present = control.exchange = new Exchange(control, idle ?? streamOpen(), server);
        try {
            if (idle === undefined) await connect(present.id, place, via);
            present.send(head, bytes, stream);
            const answer = await readAnswer(present, method, mayStore);
            if (!(answer.body instanceof Arriving) || control.reason !== undefined) await present.end();
            return answer;
        } catch (error) {
            httpClose(present.id);
            // The server may have closed an idle connection just now.
            if (idle !== undefined && control.reason === undefined) continue;
            throw control.reason ?? toError(present.unsent ?? error);
        }
    }
};
