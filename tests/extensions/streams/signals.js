// Abort signals: what stops a pipe, and what a sink can watch.
import { assertEqual, assertRejects, settle } from "./fixtures/check.js";

const sink = (log, more = {}) => new WritableStream({
    write(chunk) { log.push(chunk); },
    close() { log.push("close"); },
    abort(reason) { log.push(`abort ${reason}`); },
    ...more,
});
const endless = log => new ReadableStream({
    async pull(controller) {
        await settle();
        controller.enqueue("x");
    },
    cancel(reason) { log.push(`cancel ${reason}`); },
});

// A signal stops both ends.
{
    const log = [], controller = new AbortController();
    const piped = endless(log).pipeTo(sink(log, { write() { controller.abort("stop"); } }), controller);
    await assertRejects(piped, "stop");
    await assertRejects(ReadableStream.from([1]).pipeTo(sink(log), { signal: AbortSignal.abort("early") }), "early");
    assertEqual(log.join(), "abort stop,cancel stop,abort early");
    await assertRejects(endless(log).pipeTo(sink(log), { signal: {} }), "TypeError: Expected an AbortSignal");
}

// A sink's signal is the same before and after the abort.
for (const early of [true, false]) {
    let controller;
    const stream = new WritableStream({ start(c) { controller = c; } });
    const signal = early && controller.signal;
    await stream.abort("over");
    assertEqual(controller.signal.reason, "over");
    if (early) assertEqual(controller.signal, signal);
}
