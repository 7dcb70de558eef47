/// A promise that is resolved after so many milliseconds.
export const sleep = duration => import.meta.native.ops.internal_sleep(duration);
