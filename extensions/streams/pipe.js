// Piping one stream into another, and teeing one into two.

import {
    dictionary, failed, isSettled, List, load, newPromise, reject, resolve, resolved, upon,
} from "quillmere:internal/kit";
import {
    acquireReader, cancelRead, closeRead, enqueueRead, errorRead, ReadableStream, readDefault, readState,
    releaseReader,
} from "quillmere:internal/streams/readable";
import { currentRequest, enqueueBytes, readBYOB, requestRecord, respond } from "quillmere:internal/streams/bytes";
import {
    abortWrite, acquireWriter, closeWrite, desiredWrite, isClosing, isErroneous, releaseWriter, writeChunk,
} from "quillmere:internal/streams/writable";

/// Moves every chunk of a readable stream into a writable one, once `start` is fulfilled. Throws when it can't begin; later
/// failures reject the promise.
export const pipe = (source, destination, options, start = undefined) => {
    const { preventAbort, preventCancel, preventClose, signal } = dictionary(options);
    const signals = signal !== undefined && load("quillmere:internal/web/abort");
    const isAborted = signals && signals.internal_abort_signal_aborted(signal);
    if (source.reader || destination.writer) throw new TypeError("Cannot pipe locked streams");
    const writer = acquireWriter(destination);
    let reader = acquireReader(source, false);
    source.disturbed = true;

    let shutdown, waiting, reading = false, sourceClosed = false, lastWrite = resolved();
    const stopWith = (kind, reason) => {
        if (shutdown) return;
        shutdown = { kind, reason };
        if (waiting) upon(resolved(), wake);
    };
    const wake = value => resolve(waiting, value), fail = reason => reject(waiting, reason);
    /// Waits for the promise, but no longer than until the shutdown.
    const wait = promise => {
        if (isSettled(promise)) return promise;
        waiting = newPromise(false);
        upon(promise, wake, fail);
        if (shutdown) wake();
        return waiting;
    };

    const onAbort = () => {
        if (!sourceClosed) stopWith("abort", signals.internal_abort_signal_reason(signal));
    };
    if (isAborted) onAbort();
    else if (source.state === "errored") stopWith("source", source.error);
    else if (isErroneous(destination)) stopWith("destination", destination.error);
    else if (source.state === "closed") stopWith("close");
    else if (isClosing(destination)) stopWith("destination", new TypeError("Destination is closing"));
    else if (signals) signals.internal_abort_signal_add(signal, onAbort);

    upon(reader.closed, () => {
        sourceClosed = true;
        if (!reading) stopWith("close");
    }, reason => stopWith("source", reason));
    const destinationFailed = reason => stopWith("destination", reason);
    upon(writer.closed, () => {
        destinationFailed(new TypeError("Destination closed before piping finished"));
    }, destinationFailed);

    const moveChunks = async () => {
        while (!shutdown) {
            if (desiredWrite(destination) <= 0) await wait(writer.ready);
            if (shutdown) return;
            reading = true;
            const read = readDefault(reader);
            let result = await wait(read);
            reading = false;
            if (!result) {
                // Shut down: a chunk that has come is written all the same, later ones stay in the source.
                if (!isSettled(read)) {
                    releaseReader(reader);
                    reader = acquireReader(source, false);
                    return;
                }
                result = await read;
            }
            if (result.done) {
                stopWith("close");
                return;
            }
            lastWrite = writeChunk(writer, result.value);
            upon(lastWrite, undefined, destinationFailed);
            if (sourceClosed) stopWith("close");
        }
    };

    /// Closes, aborts or cancels the other side.
    const finish = () => {
        const { kind, reason } = shutdown, actions = new List();
        if (kind === "close") {
            if (isErroneous(destination)) actions.push(failed(destination.error));
            else if (!preventClose && !isClosing(destination)) actions.push(closeWrite(destination));
        }
        if (!preventAbort && (kind === "source" || kind === "abort" && destination.state === "writable")) {
            actions.push(abortWrite(destination, reason));
        }
        if (!preventCancel && (kind === "destination" || kind === "abort" && source.state === "readable")) {
            actions.push(cancelRead(source, reason));
        }
        for (const action of actions) upon(action);
        return actions;
    };

    return (async () => {
        try {
            try {
                // If one side has ended already, the other learns of it at once, since it may be about to close. Else the
                // first chunk is read a little later: pipeTo may be called while that is on its way into the queue.
                if (start || !shutdown) await start;
                if (!shutdown) await moveChunks();
            } catch (error) {
                stopWith(isErroneous(destination) ? "destination" : "source", error);
            }
            if (destination.state === "writable" && !isClosing(destination)) await upon(lastWrite);
            for (const action of finish()) await action;
            if (shutdown.kind !== "close") throw shutdown.reason;
        } finally {
            releaseReader(reader);
            releaseWriter(writer);
            if (signals) signals.internal_abort_signal_remove(signal, onAbort);
        }
    })();
};

/// Two streams that each see every chunk.
export const tee = source => {
    let reader, reading = false, readAgain, finished = false;
    const cancellation = newPromise(true);
    const makeBranch = index => ({ index, stream: undefined, cancelled: false, reason: undefined });
    const branches = List.from([makeBranch(0), makeBranch(1)]);

    const finish = tell => {
        finished = true;
        for (const branch of branches) if (!branch.cancelled) tell(branch);
        if (!branches.every(branch => branch.cancelled)) resolve(cancellation);
    };
    const fail = reason => finish(({ stream }) => errorRead(stream, reason));

    const acquire = byob => {
        if (reader) releaseReader(reader);
        const current = reader = acquireReader(source, byob);
        upon(current.closed, undefined, reason => {
            if (current.stream && source.state === "errored" && !finished) fail(reason);
        });
    };

    /// Closes a branch, and answers its pending BYOB request.
    const closeBranch = ({ stream }, view) => {
        const request = source.byte ? currentRequest(stream) : null;
        try {
            closeRead(stream);
            if (request) respond(requestRecord(request), 0, view);
        } catch {
            // Half an element was read: the branch is errored.
        }
    };
    const deliver = ({ stream }, chunk, request) => {
        if (request) respond(request, 0, chunk);
        else if (source.byte) enqueueBytes(stream, chunk);
        else enqueueRead(stream, chunk);
    };

    const readFor = async branch => {
        if (finished) return;
        if (reading) {
            readAgain = branch;
            return;
        }
        reading = true;
        const other = branches[1 - branch.index];
        try {
            const current = source.byte ? currentRequest(branch.stream) : null;
            const request = current && requestRecord(current);
            if (reader.byob !== (request !== null)) acquire(request !== null);
            const { value, done } = await (request ? readBYOB(reader, request.view) : readDefault(reader));
            if (done) {
                finish(each => closeBranch(each, each === branch && request ? value : undefined));
            } else {
                // A byte stream takes the buffer of each chunk, so the other branch needs a copy.
                const copy = source.byte && !other.cancelled ? value.slice() : value;
                for (const each of request ? [branch, other] : branches) {
                    if (each.cancelled) continue;
                    if (each === branch) deliver(each, value, request);
                    else deliver(each, copy, null);
                }
            }
        } catch (error) {
            if (!finished) fail(error);
        } finally {
            reading = false;
            const next = readAgain;
            readAgain = undefined;
            if (next && !finished) readFor(next);
        }
    };

    const cancel = (branch, reason) => {
        branch.cancelled = true;
        branch.reason = reason;
        if (branches.every(({ cancelled }) => cancelled)) {
            upon(cancelRead(source, [...branches.map(each => each.reason)]),
                () => resolve(cancellation), reason => reject(cancellation, reason));
        }
        return cancellation;
    };

    acquire(false);
    return [...branches.map(branch => {
        const stream = new ReadableStream({
            __proto__: null,
            type: source.byte ? "bytes" : undefined,
            pull() { readFor(branch); },
            cancel: reason => cancel(branch, reason),
        }, { __proto__: null, highWaterMark: source.byte ? 0 : 1 });
        branch.stream = readState(stream);
        return stream;
    })];
};
