// URL and URLSearchParams.
import { assertEqual, assertThrows } from "../fixtures/check.js";

const url = new URL("../b?x=1#top", "https://user:secret@example.test:8080/a/a/c");
const parts = {
    href: "https://user:secret@example.test:8080/a/b?x=1#top", origin: "https://example.test:8080", protocol: "https:",
    username: "user", password: "secret", host: "example.test:8080", hostname: "example.test", port: "8080",
    pathname: "/a/b", search: "?x=1", hash: "#top",
};
for (const name in parts) assertEqual(url[name], parts[name], name);
assertEqual(JSON.stringify({ url }), `{"url":"${parts.href}"}`);

// Setters: the URL, the part, the value, the URL afterwards
for (const [text, part, value, wanted] of [
    ["https://a.test/", "protocol", "http:", "http://a.test/"],
    ["https://a.test/", "protocol", "http://evil.test/?", "http://a.test/"],
    ["https://a.test/", "protocol", "foo", "https://a.test/"],
    ["https://a.test:81/", "host", "[::1]", "https://[::1]:81/"],
    ["https://a.test/", "host", "b.test:82", "https://b.test:82/"],
    ["https://a.test/", "hostname", "b.test:82", "https://b.test/"],
    ["https://a.test/", "hostname", "", "https://a.test/"],
    ["data:text", "hostname", "b.test", "data:text"],
    ["https://a.test/", "port", "+81", "https://a.test:81/"],
    ["https://a.test:81/", "port", "82x", "https://a.test:81/"],
    ["https://a.test:81/", "port", "443", "https://a.test/"],
    ["https://a.test/", "search", "?", "https://a.test/?"],
    ["https://a.test/?a#b", "search", "", "https://a.test/#b"],
    ["https://a.test/#b", "hash", "#", "https://a.test/"],
    ["https://a.test/", "pathname", "ä b", "https://a.test/%C3%A4%20b"],
    ["https://a.test/", "username", "me", "https://me@a.test/"],
]) {
    const changed = new URL(text);
    changed[part] = value;
    assertEqual(changed.href, wanted, `${text} ${part} = ${value}`);
}
assertEqual(new URL("a:b??c=d").searchParams.get("?c"), "d");
assertEqual(new URL("data:text #x").href, "data:text%20#x");
for (const text of ["data:text", "file:///a", "blob:https://a.test/b"]) assertEqual(new URL(text).origin, "", text);

assertThrows(() => new URL("/a", ""), "TypeError: Invalid URL");
assertThrows(() => { url.href = "nothing"; }, "TypeError: Invalid URL");
assertEqual(url.href, parts.href);
assertThrows(() => Object.create(URL.prototype).port, "TypeError: Illegal invocation");
assertThrows(() => new URL(), "TypeError: Failed to construct 'URL': 1 argument required, but only 0 present");
assertEqual(URL.parse("/a"), null);
assertEqual(URL.parse("/a", "foo://h").href, "foo://h/a");
assertEqual(URL.canParse("/a") || !URL.canParse("a:b"), false);

class Page extends URL {
    title() { return this.pathname.slice(1); }
}
assertEqual(new Page("https://a.test/news").title(), "news");

// The URL and its parameters change together.
const params = url.searchParams;
params.append("y", "a b&c*~!");
assertEqual(url.search, "?x=1&y=a+b%26c*%7E%21");
url.search = "?q=2&q=3";
assertEqual(params.getAll("q").join(), "2,3");
params.delete("q", "2");
assertEqual(url.href, "https://user:secret@example.test:8080/a/b?q=3#top");
params.delete("q");
assertEqual(url.search + params.size + (url.searchParams === params), "0true");
url.href = "https://b.test/?new=1";
assertEqual(params.get("new"), "1");
const long = new URL("a:b");
for (let i = 0; i < 30_000; i++) long.searchParams.append("a", i);
assertEqual(long.href.length, 228_893);

const list = new URLSearchParams("?b=1&a=2&b=3&c");
assertEqual(list.size, 4);
assertEqual(list.get("c") + list.get("d"), "null");
list.set("b", 4);
list.sort();
assertEqual(String(list), "a=2&b=4&c=");
assertEqual([...list.keys()].join() + [...list.values()].join() + [...list].length, "a,b,c2,4,3");
assertEqual(list.has("b", "4") && !list.has("b", "1"), true);
assertEqual(String(new URLSearchParams(list)), "a=2&b=4&c=");
assertEqual(String(new URLSearchParams({ a: 1, "\uD800": true })), "a=1&%EF%BF%BD=true");
const seen = [];
list.forEach((value, name, self) => seen.push(name + value + (self === list)));
assertEqual(seen.join(), "a2true,b4true,ctrue");
const entries = list.entries();
assertEqual(Object.prototype.toString.call(entries), "[object URLSearchParams Iterator]");
Array.prototype.toJSON = String.prototype.toJSON = () => "changed";
assertEqual(String(list), "a=2&b=4&c=");
delete Array.prototype.toJSON, delete String.prototype.toJSON;

assertThrows(() => new URLSearchParams([["a"]]), "TypeError: Each query pair must contain exactly two values");
assertThrows(() => new URLSearchParams(["ab"]), "TypeError: Each query pair must be an iterable object");
assertThrows(() => new URLSearchParams({ [Symbol.iterator]: 1 }), "TypeError: Value is not iterable");
assertThrows(() => list.append("a"), "TypeError: Not enough arguments");
assertThrows(() => list.get(Symbol()), "TypeError: Cannot convert a Symbol to a string");
assertThrows(() => entries.next.call({}), "TypeError: Illegal invocation");
