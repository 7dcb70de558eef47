// Native windows, and the loop that hands their events to listeners.

import {
    apply, builtin, List, newPromise, parseJSON, report, resolve, SafeMap, SafeSet, setTimeout, toJSON,
} from "quillmere:internal/kit";

const { ops } = import.meta.native;
const { isInteger } = builtin("number_constructor");

/// By their numbers.
const openWindows = new SafeMap();

export class Window {
    #rid;
    #closed = false;
    #title;
    #width;
    #height;
    #listeners = new SafeMap();  // a set of functions for each type of event

    constructor(options = {}) {
        const { title, width, height, resizable, visible } = options;
        this.#title = title ?? "Quillmere";
        this.#width = width ?? 800;
        this.#height = height ?? 600;
        this.#rid = +ops.internal_window_create(toJSON({
            __proto__: null, title: this.#title, width: this.#width, height: this.#height,
            resizable: resizable ?? true, visible: visible ?? true,
        }));
        openWindows.set(this.#rid, this);
        this.getSize();
    }
    /// Runs until all windows are closed.
    static mainloop(callback) { return mainloop(callback); }

    get rid() { return this.#rid; }
    get title() { return this.#title; }
    get width() { return this.#width; }
    get height() { return this.#height; }
    get closed() { return this.#closed; }

    close() {
        if (this.#closed) return;
        this.#closed = true;
        openWindows.delete(this.#rid);
        ops.internal_window_close(this.#rid);
    }
    /// What other libraries know the window by.
    rawHandle() { return parseJSON(ops.internal_window_raw_handle(this.#rid)); }
    setTitle(title) {
        const text = String(title);
        ops.internal_window_set_title(this.#rid, text);
        this.#title = text;
    }
    getSize() {
        const size = parseJSON(ops.internal_window_get_size(this.#rid));
        this._updateSize(size.width, size.height);
        return size;
    }
    setSize(width, height) {
        width |= 0, height |= 0;
        ops.internal_window_set_size(this.#rid, width, height);
        this._updateSize(width, height);
    }
    setVisible(visible) { ops.internal_window_set_visible(this.#rid, !!visible); }
    _updateSize(width, height) {
        this.#width = width;
        this.#height = height;
    }

    /// Fills the window with a colour, its channels from 0 to 1 in linear light.
    present(red, green, blue, alpha = 1) {
        ops.internal_window_present_color(this.#rid, +red, +green, +blue, +alpha);
    }
    /// Shows a canvas, as large as the window is.
    presentCanvas(canvas) {
        const rid = canvas ? canvas.rid : undefined;
        if (!isInteger(rid) || rid < 0)
            throw new TypeError("presentCanvas: expected an object with a non-negative integer `rid` field");
        ops.internal_window_present_canvas(this.#rid, rid);
    }

    addEventListener(type, listener) {
        if (typeof listener !== "function") return;
        if (!this.#listeners.has(type)) this.#listeners.set(type, new SafeSet());
        this.#listeners.get(type).add(listener);
    }
    removeEventListener(type, listener) { this.#listeners.get(type)?.delete(listener); }
    dispatchEvent(event) {
        const listeners = this.#listeners.get(event.type);
        if (!listeners) return true;
        for (const listener of List.from(listeners)) {
            try {
                apply(listener, this, [event]);
            } catch (error) {
                report("[Window] listener threw:", error);
            }
        }
        return true;
    }
}

export const createWindow = (options = {}) => new Window(options);

function dispatchAll(events) {
    for (let i = 0; i < events.length; i++) {
        const { rid, type, detail } = events[i];
        const target = openWindows.get(rid);
        if (!target) continue;
        if (type === "resize") target._updateSize(detail.width, detail.height);
        target.dispatchEvent({ type, detail, target });
        if (type === "close") target.close();
    }
}

const pause = milliseconds => {
    const promise = newPromise(false);
    setTimeout(() => resolve(promise), milliseconds);
    return promise;
};

/// Hands events to the windows they belong to, and calls `callback` again and again, until all windows are closed.
export async function mainloop(callback) {
    try {
        while (openWindows.size > 0) {
            dispatchAll(parseJSON(ops.internal_window_poll_events()));
            if (openWindows.size === 0) break;  // the function would draw on what is gone
            if (callback) await callback();
            await pause(callback ? 0 : 10);  // drawing waits for the display, an idle window for its user
        }
    } finally {
        for (const window of List.from(openWindows.values())) window.close();
    }
}
