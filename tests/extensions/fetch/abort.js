// An abort between two pieces of a body, before the next one is asked for.
import { serve } from "quillmere:http";
import { exit } from "quillmere:process";
import { check } from "../fixtures/check.js";

const late = new ReadableStream({
    async start(controller) {
        await new Promise(resolve => setTimeout(resolve, 20));  // until the reader waits
        controller.enqueue(new Uint8Array(1));
    },
});

serve({
    port: 0,
    handler: () => new Response(late),
    async onListen({ port }) {
        const controller = new AbortController();
        const { body } = await fetch(`http://127.0.0.1:${port}/`, { signal: controller.signal });
        await check(async () => {
            for await (const _ of body) controller.abort(new Error("enough"));
        }, "Error: enough");
        exit();
    },
});
