// Events and event targets, after the DOM Standard. No class of the runtime is a node, but objects of scripts
// that carry `nodeType` and `parentNode` form trees that events travel through.

import { apply, defineClass, defineProperty, List, load, report } from "quillmere:internal/kit";

const { internal_performance_now: now } = import.meta.native.ops;

const missing = (method, wanted, present) =>
    new TypeError(`Failed to execute '${method}' on 'EventTarget': ` +
        `${wanted} argument${wanted > 1 ? "s" : ""} required, but only ${present} present.`);
const require = (method, type, callback, needsCallback) => {
    if (type === undefined) throw missing(method, 1, 0);
    if (needsCallback && callback === undefined) {
        throw new TypeError(`Failed to execute '${method}' on 'EventTarget': 2 arguments required, but only 1 present.`);
    }
};

// --- Event

let state;  // of an event, for the dispatch

export class Event {
    #state;
    static { state = event => event.#state; }

    constructor(type, init = {}) {
        if (arguments.length === 0)
            throw new TypeError("Failed to construct 'Event': 1 argument required, but only 0 present.");
        this.#state = {
            type: String(type),
            bubbles: !!init?.bubbles,
            cancelable: !!init?.cancelable,
            composed: !!init?.composed,
            timeStamp: now(),
            target: null,
            currentTarget: null,
            phase: 0,
            canceled: false,
            stopped: false,
            stoppedAtOnce: false,
            passive: false,
            dispatched: false,
            path: null,  // where it passes through a tree
        };
    }

    get type() { return this.#state.type; }
    get target() { return this.#state.target; }
    get currentTarget() { return this.#state.currentTarget; }
    get eventPhase() { return this.#state.phase; }
    get bubbles() { return this.#state.bubbles; }
    get cancelable() { return this.#state.cancelable; }
    get composed() { return this.#state.composed; }
    get timeStamp() { return this.#state.timeStamp; }
    get srcElement() { return null; }
    set srcElement(_value) {}

    composedPath() {
        const { currentTarget, path } = this.#state;
        if (!path) return currentTarget ? [currentTarget] : [];
        if (!currentTarget) throw new Error("assertion error");
        const at = path.findIndex(entry => entry.item === currentTarget);
        const result = List.from([currentTarget]);
        // A closed shadow tree hides what lies in it from those outside.
        const collect = (from, step, enters, leaves, add) => {
            let hidden = 0, level = 0;
            for (let i = from; i >= 0 && i < path.length; i += step) {
                const entry = path[i];
                if (i !== at) {
                    if (entry[enters]) hidden++;
                    if (hidden <= level) add(entry.item);
                    if (entry[leaves] && --hidden < level) level = hidden;
                }
            }
        };
        collect(at - 1, -1, "rootOfClosedTree", "slotInClosedTree", item => result.unshift(item));
        collect(at + 1, 1, "slotInClosedTree", "rootOfClosedTree", item => result.push(item));
        return [...result];
    }

    get NONE() { return 0; }
    get CAPTURING_PHASE() { return 1; }
    get AT_TARGET() { return 2; }
    get BUBBLING_PHASE() { return 3; }
    static get NONE() { return 0; }
    static get CAPTURING_PHASE() { return 1; }
    static get AT_TARGET() { return 2; }
    static get BUBBLING_PHASE() { return 3; }

    stopPropagation() { this.#state.stopped = true; }
    get cancelBubble() { return this.#state.stopped; }
    set cancelBubble(value) { this.#state.stopped = !!value; }
    stopImmediatePropagation() { this.#state.stopped = this.#state.stoppedAtOnce = true; }
    get returnValue() { return !this.#state.canceled; }
    set returnValue(value) { if (!value) this.#state.canceled = true; }
    preventDefault() { if (this.#state.cancelable && !this.#state.passive) this.#state.canceled = true; }
    get defaultPrevented() { return this.#state.canceled; }
    get initialized() { return true; }
    get isTrusted() { return false; }
}

export class ErrorEvent extends Event {
    constructor(type, init = {}) {
        super(...arguments);
        this.message = init?.message ?? "";
        this.filename = init?.filename ?? "";
        this.lineno = init?.lineno ?? 0;
        this.colno = init?.colno ?? 0;
        this.error = init?.error ?? undefined;
    }
}
export class CloseEvent extends Event {
    constructor(type, init = {}) {
        super(...arguments);
        this.wasClean = init?.wasClean ?? false;
        this.code = init?.code ?? 0;
        this.reason = init?.reason ?? "";
    }
}
export class MessageEvent extends Event {
    constructor(type, init = {}) {
        super(...arguments);
        this.data = init?.data ?? null;
        this.ports = init?.ports ?? [];
        this.origin = init?.origin ?? "";
        this.lastEventId = init?.lastEventId ?? "";
    }
    get source() { return null; }
}
export class ProgressEvent extends Event {
    constructor(type, init = {}) {
        super(...arguments);
        this.lengthComputable = init?.lengthComputable ?? false;
        this.loaded = init?.loaded ?? 0;
        this.total = init?.total ?? 0;
    }
}
export class PromiseRejectionEvent extends Event {
    constructor(type, init = {}) {
        super(...arguments);
        this.promise = init.promise;
        this.reason = init.reason;
    }
}

// --- Trees of nodes

const isNode = value => value?.nodeType !== undefined;
const isShadowRoot = value => isNode(value) && value.nodeType === 11 && targetData(value)?.host != null;
const parentOf = node => (isShadowRoot(node) ? targetData(node).host : node.parentNode);
const isAncestor = (ancestor, node) => {
    for (; isNode(node); node = parentOf(node)) if (node === ancestor) return true;
    return false;
};
const retarget = (value, against) => {
    while (isNode(value)) {
        const root = value.getRootNode();
        if (!root || !isShadowRoot(root) || (isNode(against) && isAncestor(root, against))) break;
        value = targetData(root).host;
    }
    return value;
};
const pathEntry = (item, target, relatedTarget) => ({
    item,
    target,
    relatedTarget,
    rootOfClosedTree: isShadowRoot(item) && targetData(item).mode === "closed",
    slotInClosedTree: false,
});

/// The path of an event, from its target to the outermost node.
const findPath = (start, related) => {
    let target = start;
    const path = List.from([pathEntry(start, start, retarget(related, start))]);
    let parent = isNode(start) ? start.parentNode : null;
    while (parent != null) {
        const seen = retarget(related, parent);
        if (isNode(parent) && isAncestor(target.getRootNode({ composed: true }), parent)) {
            path.push(pathEntry(parent, null, seen));
        } else if (parent === seen) {
            break;
        } else {
            target = parent;
            path.push(pathEntry(parent, parent, seen));
        }
        parent = parent.parentNode;
    }
    return path;
};

// --- EventTarget

export let targetData;  // what an event target keeps; undefined for other objects

// The listeners of one type lie in one list, in their order: callback, record, callback, record ... So indexOf() finds one
// callback among thousands fast.

const findListener = (listeners, callback, capture) => {
    let place = -1;
    do place = listeners.indexOf(callback, place + 1);
    while (place >= 0 && listeners[place + 1].capture !== capture);
    return place < 0 ? undefined : listeners[place + 1];
};
const removeListener = (listeners, listener) => {
    if (listener.isRemoved) return;
    listener.isRemoved = true;
    listeners.splice(listeners.indexOf(listener) - 1, 2);
    listener.signal?.removeEventListener("abort", listener.onAbort);
};

const callListener = (callback, event, currentTarget) => {
    if (typeof callback === "function") return apply(callback, currentTarget, [event]);
    if (typeof callback.handleEvent === "function") callback.handleEvent(event);
};

const runListeners = (live, event, inner, item) => {
    inner.currentTarget = item;
    if (!live) return;
    const { length } = live, listeners = length > 2 ? live.slice() : live;  // those that are added now wait for the next event
    for (let i = 0; i < length; i += 2) {
        const callback = listeners[i], listener = listeners[i + 1], { capture } = listener;
        if (listener.isRemoved || (inner.phase === 1 && !capture) || (inner.phase === 3 && capture)) continue;
        if (listener.once) removeListener(live, listener);
        inner.passive = listener.passive;
        try {
            callListener(callback, event, item);
        } catch (error) {
            report("Event listener error:", error);
        } finally {
            inner.passive = false;
        }
        if (inner.stoppedAtOnce) return;
    }
};

export const dispatch = (target, event) => {
    const inner = state(event), listeners = targetData(target).listeners[inner.type], isInTree = isNode(target);
    inner.target = target;
    if (!listeners && !isInTree) return true;
    inner.dispatched = true;
    const related = event.relatedTarget;
    if (!isInTree && related === undefined) {
        // One target, no tree: its listeners run in order, capturing or not.
        inner.phase = 2;
        if (!inner.stopped) runListeners(listeners, event, inner, target);
    } else if (target !== retarget(related, target) || target === related) {
        const path = (inner.path = findPath(target, related));
        const visit = (at, phase) => {
            inner.phase = phase;
            inner.target = path.slice(0, at + 1).findLast(entry => entry.target !== null).target;
            const { item } = path[at];
            if (!inner.stopped) runListeners(targetData(item)?.listeners[inner.type], event, inner, item);
        };
        for (let i = path.length - 1; i >= 0; i--) if (path[i].target === null) visit(i, 1);
        for (let i = 0; i < path.length; i++) {
            if (path[i].target !== null) visit(i, 2);
            else if (inner.bubbles) visit(i, 3);
        }
        const last = path.findLast(entry => entry.target !== null);
        const hidden = value => isNode(value) && isShadowRoot(value.getRootNode());
        if (hidden(last.target) || hidden(last.relatedTarget)) inner.target = null;
    }
    inner.phase = 0;
    inner.currentTarget = null;
    inner.path = null;
    inner.dispatched = inner.stopped = inner.stoppedAtOnce = false;
    return !inner.canceled;
};

export class EventTarget {
    #data = { host: null, listeners: { __proto__: null }, handlers: undefined, mode: "" };
    static {
        targetData = value => (value !== null && typeof value === "object" && #data in value ? value.#data : undefined);
    }

    addEventListener(type, callback, options) {
        require("addEventListener", type, callback, true);
        type = String(type);
        const listener = {
            capture: !!options, once: false, passive: false, signal: undefined, onAbort: undefined, isRemoved: false,
        };
        if (options !== null && typeof options === "object") {
            listener.capture = !!options.capture;
            listener.once = !!options.once;
            listener.passive = !!options.passive;
            listener.signal = options.signal || undefined;
        }
        if (callback === null) return;
        const listeners = (this.#data.listeners[type] ??= new List()), { signal } = listener;
        if (findListener(listeners, callback, listener.capture) || signal?.aborted) return;
        if (signal) {
            listener.onAbort = () => removeListener(listeners, listener);
            signal.addEventListener("abort", listener.onAbort, { once: true });
        }
        listeners.push(callback, listener);
        this.#data.onChange?.();
    }

    removeEventListener(type, callback, options) {
        require("removeEventListener", type, callback, true);
        const listeners = this.#data.listeners[String(type)];
        if (callback === null || !listeners) return;
        const listener = findListener(listeners, callback, !!(typeof options === "boolean" ? options : options?.capture));
        if (!listener) return;
        removeListener(listeners, listener);
        this.#data.onChange?.();
    }

    dispatchEvent(event) {
        require("dispatchEvent", event);
        if (state(event).dispatched) {
            const { DOMException } = load("quillmere:internal/web/dom_exception");
            throw new DOMException(
                "Failed to execute 'dispatchEvent' on 'EventTarget': The event is already being dispatched.", "InvalidStateError");
        }
        return dispatch(this, event);
    }

    getParent(_event) { return null; }
}

const { addEventListener, removeEventListener } = EventTarget.prototype;

/// Adds a listener for another embedded source. Answers a function that removes it.
export const listen = (target, type, callback) => {
    apply(addEventListener, target, [type, callback]);
    return () => apply(removeEventListener, target, [type, callback]);
};

// --- Handlers: `onmessage` is a listener that can be replaced

/// Gives `holder` an accessor `onTYPE` for each type. `targetOf(this)` gets the events, what `accepts` refuses counts as null,
/// and `onSet` learns of new handlers.
export const defineHandlers = (holder, types, { targetOf = self => self, accepts = () => true, onSet } = { __proto__: null }) => {
    for (const type of types) {
        defineProperty(holder, `on${type}`, {
            __proto__: null,
            get() { return targetData(targetOf(this)).handlers?.[type] ?? null; },
            set(handler) {
                const target = targetOf(this), handlers = targetData(target).handlers ??= { __proto__: null };
                if (handlers[type]) apply(removeEventListener, target, [type, handlers[type]]);
                handlers[type] = accepts(handler) ? handler : null;
                if (!handlers[type]) return;
                apply(addEventListener, target, [type, handler]);
                onSet?.(target, type);
            },
            enumerable: true,
            configurable: true,
        });
    }
};
export const isHeard = (target, type) => targetData(target).listeners[type]?.length > 0;

for (const Class of [Event, EventTarget, ErrorEvent, CloseEvent, MessageEvent, ProgressEvent, PromiseRejectionEvent]) {
    defineClass(Class);
}
