// quillmere:process

import { List, report, SafeMap, SafeSet } from "quillmere:internal/kit";

const { ops } = import.meta.native;

export const args = ops.internal_get_args();
export const version = ops.internal_get_version();
export const execPath = () => ops.internal_get_exec_path();
export const cwd = () => {
    const path = ops.internal_get_cwd();
    if (path.startsWith("Error:")) throw new Error(path);
    return path;
};
export const exit = code => ops.internal_exit(code || 0);

export const env = {
    get(name) { return ops.internal_get_env(name); },
    set(name, value) { ops.internal_set_env(name, value); },
    remove(name) { ops.internal_delete_env(name); },
    keys() { return ops.internal_get_env_keys(); },
};

/// The handlers of each signal, in their order. Native code knows one function for each.
const handlers = new SafeMap();

const dispatch = signal => {
    for (const handler of List.from(handlers.get(signal) ?? [])) {  // handlers may add others, and themselves again
        try {
            handler();
        } catch (error) {
            report(`Error in signal handler for ${signal}:`, error);
        }
    }
};

export const addSignalListener = (signal, handler) => {
    if (typeof handler !== "function") throw new TypeError("Handler must be a function");
    if (!handlers.has(signal)) {
        ops.internal_add_signal_listener(signal, () => dispatch(signal));
        handlers.set(signal, new SafeSet());
    }
    handlers.get(signal).add(handler);
};
export const removeSignalListener = (signal, handler) => {
    const all = handlers.get(signal);
    if (!all) return;
    all.delete(handler);
    if (all.size > 0) return;
    handlers.delete(signal);
    ops.internal_remove_signal_listener(signal, () => {});
};
