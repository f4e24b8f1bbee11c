// A web service for trials.
//
//     web.mjs PORT FILE
//
// Answers every request with what FILE holds at that time, or not at all while there is none. Prints the
// requests as JSON, one a line.

import { existsSync, readFileSync } from "node:fs";
import { createServer } from "node:http";

import { print } from "./command-line.mjs";

const [port, file] = process.argv.slice(2);

createServer(async (request, response) => {
    let body = "";
    for await (const piece of request.setEncoding("utf8")) body += piece;
    print({ method: request.method, path: request.url, headers: request.headers, body });
    if (existsSync(file)) response.end(readFileSync(file));
}).listen(port, () => print({ listening: port }));
