// URL and URLSearchParams.
import { check } from "../fixtures/check.js";

const url = new URL("../b?x=1#top", "https://user:secret@example.test:8080/a/a/c");
const parts = {
    href: "https://user:secret@example.test:8080/a/b?x=1#top", origin: "https://example.test:8080", protocol: "https:",
    username: "user", password: "secret", host: "example.test:8080", hostname: "example.test", port: "8080",
    pathname: "/a/b", search: "?x=1", hash: "#top",
};
for (const name in parts) check(() => url[name], parts[name]);
check(() => JSON.stringify({ url }), `{"url":"${parts.href}"}`);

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
    check(() => changed.href, wanted);
}
check(() => new URL("a:b??c=d").searchParams.get("?c"), "d");
check(() => new URL("data:text #x").href, "data:text%20#x");
for (const text of ["data:text", "file:///a", "blob:https://a.test/b"]) check(() => new URL(text).origin, "");

check(() => new URL("/a", ""), "TypeError: Invalid URL");
check(() => { url.href = "nothing"; }, "TypeError: Invalid URL");
check(() => url.href, parts.href);
check(() => Object.create(URL.prototype).port, "TypeError: Illegal invocation");
check(() => new URL(), "TypeError: Failed to construct 'URL': 1 argument required, but only 0 present");
check(() => URL.parse("/a"), null);
check(() => URL.parse("/a", "foo://h").href, "foo://h/a");
check(() => URL.canParse("/a") || !URL.canParse("a:b"), false);

class Page extends URL {
    title() { return this.pathname.slice(1); }
}
check(() => new Page("https://a.test/news").title(), "news");

// The URL and its parameters change together.
const params = url.searchParams;
params.append("y", "a b&c*~!");
check(() => url.search, "?x=1&y=a+b%26c*%7E%21");
url.search = "?q=2&q=3";
check(() => params.getAll("q").join(), "2,3");
params.delete("q", "2");
check(() => url.href, "https://user:secret@example.test:8080/a/b?q=3#top");
params.delete("q");
check(() => url.search + params.size + (url.searchParams === params), "0true");
url.href = "https://b.test/?new=1";
check(() => params.get("new"), "1");
const long = new URL("a:b");
for (let i = 0; i < 30_000; i++) long.searchParams.append("a", i);
check(() => long.href.length, 228_893);

// Setting thousands of names, in any order with what else changes the list, is as fast as it is for a few, and as right.
const many = new URLSearchParams(), plain = [];
const setPlainly = (name, value) => {
    const first = plain.find(pair => pair[0] === name) ?? plain[plain.push([name]) - 1];
    first[1] = value;
    for (let i = plain.length - 1; i >= 0; i--) if (plain[i] !== first && plain[i][0] === name) plain.splice(i, 1);
};
for (let i = 0; i < 300; i++) {
    const name = `${i * 37 % 50}`, value = `${i}`;
    if (i % 3) many.append(name, value), plain.push([name, value]);
    else many.set(name, value), setPlainly(name, value);
    if (i % 100 === 50) many.sort(), plain.sort(([a], [b]) => a < b ? -1 : a > b ? 1 : 0);
}
check(() => [...many], plain);
for (let i = 0; i < 200_000; i++) many.set(i, i);
check(() => many.size, 200_000);

const list = new URLSearchParams("?b=1&a=2&b=3&c");
check(() => list.size, 4);
check(() => list.get("c") + list.get("d"), "null");
list.set("b", 4);
list.sort();
check(() => String(list), "a=2&b=4&c=");
check(() => [...list.keys()].join() + [...list.values()].join() + [...list].length, "a,b,c2,4,3");
check(() => list.has("b", "4") && !list.has("b", "1"), true);
check(() => String(new URLSearchParams(list)), "a=2&b=4&c=");
check(() => String(new URLSearchParams({ a: 1, "\uD800": true })), "a=1&%EF%BF%BD=true");
const seen = [];
list.forEach((value, name, self) => seen.push(name + value + (self === list)));
check(() => seen.join(), "a2true,b4true,ctrue");
const entries = list.entries();
check(() => Object.prototype.toString.call(entries), "[object URLSearchParams Iterator]");
Array.prototype.toJSON = String.prototype.toJSON = () => "changed";
check(() => String(list), "a=2&b=4&c=");
delete Array.prototype.toJSON, delete String.prototype.toJSON;

check(() => new URLSearchParams([["a"]]), "TypeError: Each query pair must contain exactly two values");
check(() => new URLSearchParams(["ab"]), "TypeError: Each query pair must be an iterable object");
check(() => new URLSearchParams({ [Symbol.iterator]: 1 }), "TypeError: Value is not iterable");
check(() => list.append("a"), "TypeError: Not enough arguments");
check(() => list.get(Symbol()), "TypeError: Cannot convert a Symbol to a string");
check(() => entries.next.call({}), "TypeError: Illegal invocation");
