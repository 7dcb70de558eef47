// navigator and its user-agent data, all derived from the user-agent text.

import { define } from "quillmere:internal/kit";
import { LockManager } from "quillmere:internal/locks";

const agent = () => import.meta.native.ops.internal_navigator_user_agent();
const has = (...words) => words.some(word => agent().includes(word));
/// The first value whose word occurs in the user-agent text.
const pick = (table, otherwise) => table.find(([word]) => has(word))?.[1] ?? otherwise;

class NavigatorUAData {
    get brands() {
        const version = /Chrome\/([^ ]*)/.exec(agent())?.[1] ?? "119.0.0.0";
        return [
            { brand: "Not A(Brand", version: "99.0.0.0" },
            { brand: "Google Chrome", version },
            { brand: "Chromium", version },
        ];
    }
    get mobile() { return has("Mobile", "Android", "iPhone", "iPad"); }
    get platform() {
        return pick([
            ["Windows NT", "Windows"], ["Macintosh", "macOS"], ["Linux", "Linux"], ["Android", "Android"],
            ["iPhone", "iOS"], ["iPad", "iOS"],
        ], "Unknown");
    }
    getHighEntropyValues(hints) {
        const known = {
            architecture: () => (has("x86_64", "Win64; x64") ? "x86" : has("aarch64", "ARM64") ? "arm" : "x86"),
            bitness: () => (has("Win64", "x86_64", "aarch64") ? "64" : "32"),
            brands: () => this.brands,
            fullVersionList: () => this.brands,
            mobile: () => this.mobile,
            model: () => "",
            platform: () => this.platform,
            platformVersion: () =>
                pick([["Windows NT 10.0", "10.0.0"], ["Windows NT 11.0", "11.0.0"]], undefined) ??
                (has("Mac OS X") ? /Mac OS X ([^)]*)\)/.exec(agent())?.[1].replaceAll("_", ".") ?? "10.15.7" : "0.0.0"),
            wow64: () => false,
            formFactor: () => (this.mobile ? "Mobile" : "Desktop"),
        };
        const values = {};
        for (const hint of hints) if (Object.hasOwn(known, hint)) values[hint] = known[hint]();
        return Promise.resolve(values);
    }
    toJSON() { return { brands: this.brands, mobile: this.mobile, platform: this.platform }; }
}

class QuillmereNavigator {
    get userAgent() { return agent(); }
    get appCodeName() { return "Mozilla"; }
    get appName() { return "Netscape"; }
    get appVersion() {
        const at = agent().indexOf("Mozilla/");
        return at < 0 ? "5.0 (Unknown)" : agent().slice(at + 8);
    }
    get platform() {
        return pick([
            ["Windows NT", "Win32"], ["Macintosh", "MacIntel"], ["Linux x86_64", "Linux x86_64"],
            ["Linux aarch64", "Linux aarch64"], ["Linux", "Linux"],
        ], "Unknown");
    }
    get product() { return "Gecko"; }
    get productSub() { return "20030107"; }
    get vendor() { return "Apple Computer, Inc."; }
    get vendorSub() { return ""; }
    get userAgentData() { return new NavigatorUAData(); }
    getBattery() {
        return typeof globalThis._getBattery === "function"
            ? globalThis._getBattery()
            : Promise.reject(new Error("BatteryManager is not available"));
    }
}

export const navigator = new QuillmereNavigator();
define(navigator, "locks", new LockManager(), true);
export { navigator as clientInformation };
