// What a .js file says is JavaScript where it is also valid TypeScript; types are read where it is not.
import { check } from "../extensions/fixtures/check.js";
import { loaders } from "./fixtures/loader.js";

const call = (x) => x, a = 1, b = 2;
check(() => call < a > (b), false);
check(() => String([call < a, b > (a)]), "false,true");
const typed = await import("./fixtures/typed.js");
check(() => typed.double(2), 4);

// Code made from a text imports as the module that made it, and gets no further.
for (const load of loaders) {
    await check(async () => (await load("./typed.js")).double(3), 6);
    await check(() => load("quillmere:internal/streams/common"),
        "TypeError: Resolution error: Failed to resolve: quillmere:internal/streams/common");
}

// A global that nobody has touched keeps what a definition leaves out.
Object.defineProperty(globalThis, "URLSearchParams", { enumerable: true });
check(() => String(new URLSearchParams("a=b").get("a")), "b");

// Freezing counts for globals that nobody has touched before, too.
check(() => Object.isSealed(Object.seal(globalThis)), true);
check(() => Object.isFrozen(Object.freeze(globalThis)), true);
check(() => String(new URL("http://a/b").pathname), "/b");
