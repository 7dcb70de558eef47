// Native threads may go on when the worker has ended whose function they call.
import { check } from "../fixtures/check.js";

for (let i = 0; i < 5; i++) {
    const worker = new Worker(new URL("./fixtures/timer.js", import.meta.url), { type: "module" });
    await check(() => new Promise(resolve => worker.onmessage = ({ data }) => resolve(data)), "called");
    worker.terminate();
}
await new Promise(resolve => setTimeout(resolve, 50));
