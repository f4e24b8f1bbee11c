// Shared by the controllers: commands come from the arguments or one a line from standard input, answers are
// printed as JSON lines.

import { createInterface } from "node:readline";

function plain(_, value) {
    if (typeof value === "bigint") return Number.isSafeInteger(Number(value)) ? Number(value) : `${value}`;
    if (value?.type === "Buffer") return `hex:${Buffer.from(value.data).toString("hex")}`;
    if (value instanceof Uint8Array) return `hex:${Buffer.from(value).toString("hex")}`;
    return value;
}

export function print(answer) {
    console.log(JSON.stringify(answer, plain));
}

// Reads JSON as `print` writes it: "hex:..." stands for octets, and long numbers are exact.
export function parse(text) {
    return JSON.parse(text, (_, value) => {
        if (typeof value !== "string") return value;
        if (value.startsWith("hex:")) return Buffer.from(value.slice(4), "hex");
        return /^\d{16,}$/.test(value) ? BigInt(value) : value;
    });
}

// Runs one command, or those on standard input. Returns the program's exit status, which is that of the last command.
export async function run(commands, command) {
    commands.wait = seconds => new Promise(done => setTimeout(done, seconds * 1000));
    commands.mark = mark => print({ mark });  // tells the sender that all earlier commands are done

    async function one([name, ...words]) {
        try {
            if (!commands[name]) throw new Error(`no command ${name}`);
            await commands[name](...words);
            return 0;
        } catch (error) {
            print({ error: error.message, kind: error.constructor.name });
            return 1;
        }
    }

    if (command.length > 0) {
        const status = await one(command);
        if (status === 0 && command[0] === "subscribe") await new Promise(done => process.once("SIGTERM", done));
        return status;
    }
    let status = 0;
    for await (const line of createInterface({ input: process.stdin })) {
        const words = line.match(/[{["].*$|\S+/g);  // a value that contains blanks must come last
        if (words) status = await one(words);
    }
    return status;
}
