import { check } from "../fixtures/check.js";

// None of these asks a server.
const answer = (hostname, ...addresses) => JSON.stringify({ hostname, addresses });
const refusal = (name, why) => `DNS Error: DNS resolution failed: Failed to resolve '${name}': ${why}`;
const long = "0:0:0:0:0:0:0:1";
for (const [name, expected] of [
    ["127.0.0.1", answer("127.0.0.1", "127.0.0.1")],
    [long, answer(long, "::1")],
    ["::ffff:1.2.3.4", answer("::ffff:1.2.3.4", "::ffff:1.2.3.4")],
    ["::1.2.3.4", answer("::1.2.3.4", "::102:304")],
    ["LocalHost", answer("LocalHost", "127.0.0.1")],
    ["x.localhost.", answer("x.localhost.", "127.0.0.1")],
    ...["a b", "", "a..b", "localhost..", "é", '"', "a\0b"].map(name => [name, refusal(name, "proto error: not a valid domain name")]),
]) await check(() => dns_resolve_async(name, "MX"), expected);
await check(() => dns_resolve_async("a b").catch(reason => typeof reason), "string");
check(() => dns_resolve_async("localhost", Symbol()), "TypeError: Cannot turn Symbol into string");

const { dns_resolve } = __quillmere__;
check(() => [dns_resolve(Symbol()), dns_resolve.length, dns_resolve_async.length], ["Error: Use async version for DNS operations", 2, 2]);
