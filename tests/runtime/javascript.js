// What a .js file says is JavaScript where it is also valid TypeScript; types are read where it is not.
import { assertEqual, assertRejects, assertText } from "../extensions/fixtures/check.js";
import { loaders } from "./fixtures/loader.js";

const call = (x) => x, a = 1, b = 2;
assertEqual(call < a > (b), false);
assertText([call < a, b > (a)], "false,true");
const typed = await import("./fixtures/typed.js");
assertEqual(typed.double(2), 4);

// Code made from a text imports as the module that made it, and gets no further.
for (const load of loaders) {
    assertEqual((await load("./typed.js")).double(3), 6);
    await assertRejects(load("quillmere:internal/streams/common"),
        "TypeError: Resolution error: Failed to resolve: quillmere:internal/streams/common");
}

// A global that nobody has touched keeps what a definition leaves out.
Object.defineProperty(globalThis, "URLSearchParams", { enumerable: true });
assertText(new URLSearchParams("a=b").get("a"), "b");

// Freezing counts for globals that nobody has touched before, too.
assertEqual(Object.isSealed(Object.seal(globalThis)), true);
assertEqual(Object.isFrozen(Object.freeze(globalThis)), true);
assertText(new URL("http://a/b").pathname, "/b");
