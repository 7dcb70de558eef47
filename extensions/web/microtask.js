// queueMicrotask. What scripts make of Promise has no effect on it.

import { report, resolved, upon } from "quillmere:internal/kit";

export function queueMicrotask(callback) {
    if (typeof callback !== "function") {
        throw new TypeError("The callback provided as an argument to queueMicrotask must be a function.");
    }
    upon(resolved(), () => {
        try {
            callback();
        } catch (error) {
            report("Uncaught error in microtask callback:", error);
            throw error;
        }
    });
}
