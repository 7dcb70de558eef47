// The connections that fetch keeps for its next requests. Here they are only ids: the callers open and close them.

import { List, SafeMap } from "quillmere:internal/kit";

const mostPerOrigin = 6;  // for scripts

/// By origin, the last one released at the end.
const idle = new SafeMap();

export const __poolAcquire = origin => {
    const id = idle.get(origin)?.pop() ?? null;
    if (idle.get(origin)?.length === 0) idle.delete(origin);
    return id;
};
export const keepIdle = (origin, id) => {
    const ids = idle.get(origin) ?? new List();
    if (ids.includes(id)) return false;
    ids.push(id);
    idle.delete(origin);  // the origin that was used last stands at the end
    idle.set(origin, ids);
    return true;
};
export const __poolRelease = (origin, id) => __poolSize(origin) < mostPerOrigin && keepIdle(origin, id);
export const __poolEvict = (origin, id) => {
    const ids = idle.get(origin), place = ids ? ids.indexOf(id) : -1;
    if (place < 0) return;
    ids.splice(place, 1);
    if (ids.length === 0) idle.delete(origin);
};
export const __poolSize = origin => idle.get(origin)?.length ?? 0;
export const __poolClear = () => idle.clear();

/// Takes the connection that has been idle longest, if there are more than so many in all.
export const evictOldest = most => {
    let count = 0;
    for (const ids of idle.values()) count += ids.length;
    if (count <= most) return undefined;
    for (const [origin, ids] of idle) {
        const id = ids.shift();
        if (ids.length === 0) idle.delete(origin);
        return id;
    }
};
