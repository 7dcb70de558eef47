// Two ports within one runtime: what one posts, the other receives, each message in a microtask of its own.

import { defineClass, isArray, List, resolved, upon } from "quillmere:internal/kit";
import { structuredClone } from "quillmere:internal/web/clone";
import { defineHandlers, EventTarget } from "quillmere:internal/web/events";
import { __quillmere_make_message_event as makeMessageEvent } from "quillmere:internal/workers/worker";

let entangle;
export class MessagePort extends EventTarget {
    #other = null;
    #started = false;
    #closed = false;
    #pending = new List();  // messages that came before start()
    static {
        entangle = (port, other) => {
            port.#other = other;
            other.#other = port;
        };
    }

    #deliver(data) {
        upon(resolved(), () => {
            if (!this.#closed) this.dispatchEvent(makeMessageEvent("message", data));
        });
    }

    postMessage(message, transferOrOptions) {
        const other = this.#other;
        if (this.#closed || !other) return;
        const list = isArray(transferOrOptions) ? transferOrOptions : transferOrOptions?.transfer;
        const data = structuredClone(message, { transfer: isArray(list) ? list : undefined });
        if (other.#started) other.#deliver(data);
        else other.#pending.push(data);
    }
    start() {
        if (this.#closed || this.#started) return;
        this.#started = true;
        for (const data of this.#pending) this.#deliver(data);
        this.#pending = new List();
    }
    close() {
        if (this.#closed) return;
        this.#closed = true;
        if (this.#other) this.#other.#other = null;
        this.#other = null;
    }
}
defineHandlers(MessagePort.prototype, ["message", "messageerror"], {
    __proto__: null,
    onSet(port, type) { if (type === "message") port.start(); },
});
defineClass(MessagePort);

export class MessageChannel {
    port1 = new MessagePort();
    port2 = new MessagePort();
    constructor() { entangle(this.port1, this.port2); }
}
defineClass(MessageChannel);
