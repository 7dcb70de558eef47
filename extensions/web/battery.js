// navigator.getBattery and BatteryManager.

import { report } from "quillmere:internal/kit";
import { Event } from "quillmere:internal/web/events";

const initial = { charging: false, chargingTime: Infinity, dischargingTime: Infinity, level: 1 };
const readings = Object.keys(initial);

/// The seconds that the native record has; Infinity for anything that is no time.
const seconds = (value, missing = Infinity) => {
    if (value === undefined || value === null) return missing;
    const time = parseFloat(value);
    return time >= 0 ? time : Infinity;
};

const readBattery = () => {
    const { charging, chargingTime, dischargingTime, level } = JSON.parse(import.meta.native.ops.internal_battery_info());
    const known = parseFloat(level), fill = Number.isNaN(known) ? 1 : Math.min(Math.max(known, 0), 1);
    return {
        charging: Boolean(charging),
        chargingTime: charging ? seconds(chargingTime, fill >= 1 ? 0 : Infinity) : Infinity,
        dischargingTime: charging ? Infinity : seconds(dischargingTime),
        level: fill,
    };
};

export class BatteryManager {
    #now = initial;
    #listeners = new Map();  // by type: from what was registered to the function that is called

    constructor() {
        for (const reading of readings) this[`on${reading.toLowerCase()}change`] = null;
        this._updateNow();
    }

    get charging() { return this.#now.charging; }
    get chargingTime() { return this.#now.chargingTime; }
    get dischargingTime() { return this.#now.dischargingTime; }
    get level() { return this.#now.level; }

    addEventListener(type, listener, _options) {
        if (listener === undefined || listener === null) return;
        if (!this.#listeners.has(type)) this.#listeners.set(type, new Map());
        const listeners = this.#listeners.get(type);
        if (listeners.has(listener)) return;
        listeners.set(listener, typeof listener === "function" ? listener : listener.handleEvent.bind(listener));
    }
    removeEventListener(type, listener, _options) { this.#listeners.get(type)?.delete(listener); }
    dispatchEvent(event) {
        for (const listener of [...this.#listeners.get(event.type)?.values() ?? []]) {
            try {
                listener(event);
            } catch (error) {
                report(`Error in event listener for ${event.type}:`, error);
            }
        }
        return true;
    }

    _updateNow() {
        try {
            const before = this.#now;
            this.#now = readBattery();
            for (const reading of readings) if (this.#now[reading] !== before[reading]) this.#announce(`${reading}change`);
        } catch (error) {
            console.warn("Failed to update battery information:", error);
            this.#now = initial;
        }
    }
    #announce(name) {
        const type = name.toLowerCase(), event = new Event(type), handler = this[`on${type}`];
        this.dispatchEvent(event);
        if (typeof handler !== "function") return;
        try {
            handler.call(this, event);
        } catch (error) {
            report(`Error in battery event handler on${type}:`, error);
        }
    }
}

let shared;

export async function _getBattery() { return shared ??= new BatteryManager(); }
