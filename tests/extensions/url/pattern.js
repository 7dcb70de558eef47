// URLPattern.
import { check } from "../fixtures/check.js";

const books = new URLPattern("/books/:id/:page?", "https://shop.test");
check(() => books.pathname, "/books/:id/:page?");
check(() => books.hostname + books.hasRegExpGroups, "shop.testfalse");
check(() => books.test("https://shop.test/books/7/8"), true);
check(() => books.test("https://shop.test/Books/7"), false);
check(() => books.test("no URL"), false);
check(() => books.exec("no URL"), null);

const found = books.exec("/books/7", "https://shop.test");
check(() => JSON.stringify(found.inputs), '["/books/7","https://shop.test"]');
check(() => found.pathname.input, "/books/7");
check(() => Object.keys(found.pathname.groups).join(), "id,page");
check(() => found.pathname.groups.id + found.pathname.groups.page, "7undefined");

const everything = new URLPattern();
for (const name of ["protocol", "username", "password", "hostname", "port", "pathname", "search", "hash"]) {
    check(() => everything[name], "*");
}
const numbers = new URLPattern({ pathname: "/A/(\\d+)" }, { ignoreCase: true });
check(() => numbers.hasRegExpGroups, true);
check(() => numbers.exec({ pathname: "/a/12", port: undefined }).pathname.groups[0], "12");
check(() => numbers.test({ pathname: "/a/b" }), false);

check(() => new URLPattern({}, "https://a.test"), "TypeError: specifying both an init object, and a separate base URL is not valid");
check(() => new URLPattern("/a", "https://a.test", 1), "TypeError: Expected URLPatternOptions");
check(() => books.test.call({}), "TypeError: Illegal invocation");
check(() => new URLPattern("/a"), "TypeError: a relative input without a base URL is not valid");

const { internal_url_pattern_parse: parse, internal_url_pattern_exec: exec, internal_url_pattern_release: release } =
    __quillmere__;
const { id } = JSON.parse(parse('{"input":{}}'));
check(() => exec(id, '{"input":"a:b"}', true), "true");
release(id), release(id);
check(() => exec(id, '{"input":"a:b"}', true), "TypeError: Unknown URLPattern");
// Forgotten patterns leave nothing behind, also within one turn.
for (let i = 0; i < 5_000; i++) new URLPattern();
check(() => exec(id + 1, '{"input":"a:b"}', true), "TypeError: Unknown URLPattern");
for (const [text, message] of [
    ["{}", "missing field `input` at line 1 column 3"],
    ['{"input":"a:b","input":"c:d"}', "duplicate field `input` at line 1 column 30"],
    ['{"input":{"port":5}}', "data did not match any variant of untagged enum StringOrInit at line 1 column 21"],
]) check(() => __quillmere__.internal_url_pattern_parse(text), `TypeError: ${message}`);
