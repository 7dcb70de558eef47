// FormData keeps its entries in the order in which they come.
import { check } from "../fixtures/check.js";

const form = new FormData();
form.append("a", 1);
form.append("b", "2");
form.append("a", "3\ud800");
check(() => [...form], [["a", "1"], ["b", "2"], ["a", "3\ufffd"]]);
check(() => [...form.keys()], ["a", "b"]);
check(() => [...form.values()], ["1", "2", "3\ufffd"]);
check(() => [form.get("a"), form.get("c"), form.getAll("a"), form.getAll("c")], ["1", null, ["1", "3\ufffd"], []]);
form.set("a", "4");
form.set("c", "5");
check(() => [...form], [["a", "4"], ["b", "2"], ["c", "5"]]);
form.delete("a");
check(() => [form.has("a"), form.has("b")], [false, true]);
const seen = [];
form.forEach(function (value, name, whole) { seen.push(this.tag, name, value, whole === form); }, { tag: "T" });
check(() => seen, ["T", "b", "2", true, "T", "c", "5", true]);

// Blobs become files; a file keeps its identity unless it is given a name.
const blob = new Blob(["x"], { type: "text/x" }), file = new File([blob], "own", { lastModified: 7 });
const files = new FormData();
for (const [value, ...name] of [[blob], [blob, "x.bin"], [file], [file, "given"]]) files.append("file", value, ...name);
check(() => files.getAll("file").map(each => each.name), ["blob", "x.bin", "own", "given"]);
check(() => files.get("file").type, "text/x");
check(() => files.getAll("file")[2] === file, true);
check(() => files.getAll("file")[3].lastModified, 7);
await check(() => files.getAll("file")[3].text(), "x");

const unsupported = "TypeError: FormData constructor: form parameter is not supported in non-DOM environments";
check(() => new FormData(null), unsupported);
check(() => String(new FormData(undefined)), "[object FormData]");
check(() => form.append("a"), "TypeError: Failed to execute 'append' on 'FormData': 2 arguments required, but only 1 present");
check(() => FormData.prototype.has.call({}, "a"), "TypeError: Illegal invocation");

const ops = __quillmere__;
check(() => [ops.internal_formdata_has("", ""), ops.internal_formdata_set("", "", ""), ops.internal_formdata_keys("")], [0, "success", "[]"]);
