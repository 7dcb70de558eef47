// A first program: ./dev run examples/hello.ts

interface Greeting {
    readonly name: string;
    times?: number;
}

class Greeter {
    #count = 0;
    readonly #word: string;

    constructor(word: string = "Hello") {
        this.#word = word;
    }

    greet({ name, times = 1 }: Greeting): string {
        if (!name) throw new RangeError("Nobody to greet");
        this.#count += times;
        return `${this.#word}, ${name}${"!".repeat(times)}`;
    }

    get count(): number {
        return this.#count;
    }
}

const greeter = new Greeter();
const names = ["world", "quillmere", ""];

for (const [index, name] of names.entries()) {
    try {
        console.log(greeter.greet({ name, times: index + 1 }));
    } catch (error) {
        console.log(`Oops: ${(error as Error).message}`);
    }
}

const counter = (start: number) => () => start++;
const next = counter(greeter.count);
next();
console.log("greetings:", next());
