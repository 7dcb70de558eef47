// URLPattern.
import { assertEqual, assertThrows } from "../fixtures/check.js";

const books = new URLPattern("/books/:id/:page?", "https://shop.test");
assertEqual(books.pathname, "/books/:id/:page?");
assertEqual(books.hostname + books.hasRegExpGroups, "shop.testfalse");
assertEqual(books.test("https://shop.test/books/7/8"), true);
assertEqual(books.test("https://shop.test/Books/7"), false);
assertEqual(books.test("no URL"), false);
assertEqual(books.exec("no URL"), null);

const found = books.exec("/books/7", "https://shop.test");
assertEqual(JSON.stringify(found.inputs), '["/books/7","https://shop.test"]');
assertEqual(found.pathname.input, "/books/7");
assertEqual(Object.keys(found.pathname.groups).join(), "id,page");
assertEqual(found.pathname.groups.id + found.pathname.groups.page, "7undefined");

const everything = new URLPattern();
for (const name of ["protocol", "username", "password", "hostname", "port", "pathname", "search", "hash"]) {
    assertEqual(everything[name], "*");
}
const numbers = new URLPattern({ pathname: "/A/(\\d+)" }, { ignoreCase: true });
assertEqual(numbers.hasRegExpGroups, true);
assertEqual(numbers.exec({ pathname: "/a/12", port: undefined }).pathname.groups[0], "12");
assertEqual(numbers.test({ pathname: "/a/b" }), false);

assertThrows(() => new URLPattern({}, "https://a.test"),
    "TypeError: specifying both an init object, and a separate base URL is not valid");
assertThrows(() => new URLPattern("/a", "https://a.test", 1), "TypeError: Expected URLPatternOptions");
assertThrows(() => books.test.call({}), "TypeError: Illegal invocation");
assertThrows(() => new URLPattern("/a"), "TypeError: a relative input without a base URL is not valid");

const { internal_url_pattern_parse: parse, internal_url_pattern_exec: exec, internal_url_pattern_release: release } =
    __quillmere__;
const { id } = JSON.parse(parse('{"input":{}}'));
assertEqual(exec(id, '{"input":"a:b"}', true), "true");
release(id), release(id);
assertThrows(() => exec(id, '{"input":"a:b"}', true), "TypeError: Unknown URLPattern");
for (const [text, message] of [
    ["{}", "missing field `input` at line 1 column 3"],
    ['{"input":"a:b","input":"c:d"}', "duplicate field `input` at line 1 column 30"],
    ['{"input":{"port":5}}', "data did not match any variant of untagged enum StringOrInit at line 1 column 21"],
]) assertThrows(() => __quillmere__.internal_url_pattern_parse(text), `TypeError: ${message}`);
