/// A promise that is resolved after so many milliseconds.
export const sleep = duration => __quillmere__.internal_sleep(duration);
