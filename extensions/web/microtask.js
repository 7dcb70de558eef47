// queueMicrotask. Later changes to Promise.prototype.then have no effect on it.

const resolved = Promise.resolve();
const { then } = Promise.prototype;

globalThis.queueMicrotask = function queueMicrotask(callback) {
    if (typeof callback !== "function") {
        throw new TypeError("The callback provided as an argument to queueMicrotask must be a function.");
    }
    Reflect.apply(then, resolved, [() => {
        try {
            callback();
        } catch (error) {
            console.error("Uncaught error in microtask callback:", error);
            throw error;
        }
    }]);
};
