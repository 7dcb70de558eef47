// Abort signals, after the DOM Standard.

import { defineClass, List, report, SafeSet, setTimeout } from "quillmere:internal/kit";
import { DOMException } from "quillmere:internal/web/dom_exception";
import { dispatch, Event, EventTarget, isHeard, targetData } from "quillmere:internal/web/events";

let signalState;
const abortError = () => new DOMException("signal is aborted without reason", "AbortError");

export const abortSignal = (signal, reason = abortError()) => {
    const inner = signalState(signal);
    if (inner.aborted) return;
    inner.aborted = true;
    inner.reason = reason;
    unfollow(signal);
    for (const algorithm of inner.algorithms) {
        try {
            algorithm();
        } catch (error) {
            report("Event listener error:", error);
        }
    }
    inner.algorithms.clear();
    dispatch(signal, new Event("abort"));
    for (const reference of inner.followers) {
        const follower = reference.deref();
        if (follower) abortSignal(follower, reason);
    }
};

// A signal made by `any` follows its sources. They keep it alive only while it has listeners, so a source that lives long
// doesn't gather signals that nobody uses any more.
const collectedFollowers = new FinalizationRegistry(({ sources, reference }) => {
    for (const source of sources) {
        const signal = source.deref();
        if (signal) signalState(signal).followers.delete(reference);
    }
});
const follow = (signal, sources) => {
    const inner = signalState(signal), reference = new WeakRef(signal);
    inner.sources = sources;
    inner.reference = reference;
    for (const source of sources) signalState(source).followers.add(reference);
    collectedFollowers.register(signal, { sources: sources.map(source => new WeakRef(source)), reference }, reference);
    targetData(signal).onChange = () => {
        const change = inner.algorithms.size > 0 || isHeard(signal, "abort") ? "add" : "delete";
        for (const source of inner.sources) signalState(source).heard[change](signal);
    };
};
const unfollow = signal => {
    const { sources, reference } = signalState(signal);
    for (const source of sources) {
        signalState(source).followers.delete(reference);
        signalState(source).heard.delete(signal);
    }
    if (reference) collectedFollowers.unregister(reference);
    signalState(signal).sources = new List();
};

export class AbortSignal extends EventTarget {
    #state = {
        aborted: false, reason: undefined, algorithms: new SafeSet(),
        followers: new SafeSet(), heard: new SafeSet(), sources: new List(), reference: undefined,
    };
    static {
        signalState = value => {
            if (value === null || typeof value !== "object" || !(#state in value))
                throw new TypeError("Expected an AbortSignal");
            return value.#state;
        };
    }

    get aborted() { return this.#state.aborted; }
    get reason() { return this.#state.reason; }
    throwIfAborted() { if (this.#state.aborted) throw this.#state.reason; }

    static abort(reason) {
        const signal = new AbortSignal();
        signal.#state.aborted = true;
        signal.#state.reason = reason === undefined ? abortError() : reason;
        return signal;
    }

    static timeout(milliseconds) {
        if (milliseconds < 0) throw new RangeError("milliseconds must be non-negative");
        const timedOut = () => new DOMException("signal timed out", "TimeoutError");
        if (milliseconds === 0) return AbortSignal.abort(timedOut());
        const signal = new AbortSignal();
        setTimeout(() => abortSignal(signal, timedOut()), milliseconds);
        return signal;
    }

    static any(signals) {
        const result = new AbortSignal();
        const sources = List.from(signals);
        const aborted = sources.find(signal => signal.aborted);
        if (aborted) {
            result.#state.aborted = true;
            result.#state.reason = aborted.reason;
            return result;
        }
        // A source that follows others is replaced by those: nothing else may keep it alive.
        const followed = sources.flatMap(signal => {
            const inner = signalState(signal);
            return inner.sources.length > 0 ? inner.sources : signal;
        });
        follow(result, List.from(new SafeSet(followed)));
        return result;
    }
}

export class AbortController {
    #signal = new AbortSignal();
    get signal() { return this.#signal; }
    abort(reason) { abortSignal(this.#signal, reason); }
}

// --- How other embedded sources follow signals without listeners

export const internal_abort_signal_aborted = signal => signalState(signal).aborted;
export const internal_abort_signal_reason = signal => signalState(signal).reason;
export const internal_abort_signal_add = (signal, algorithm) => {
    const inner = signalState(signal);
    if (inner.aborted) return;
    inner.algorithms.add(algorithm);
    targetData(signal).onChange?.();
};
export const internal_abort_signal_remove = (signal, algorithm) => {
    signalState(signal).algorithms.delete(algorithm);
    targetData(signal).onChange?.();
};

defineClass(AbortController);
defineClass(AbortSignal);
