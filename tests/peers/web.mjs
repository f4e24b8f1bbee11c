// A web service for trials.
//
//     web.mjs PORT FILE
//
// Answers every request with the current content of FILE, or not at all if there is none. Prints the requests
// as JSON, one a line. If FILE is a folder, it serves the files in it.

import { existsSync, readFileSync, statSync } from "node:fs";
import { createServer } from "node:http";

import { print } from "./command-line.mjs";

const [port, file] = process.argv.slice(2);

createServer(async (request, response) => {
    let body = "";
    for await (const piece of request.setEncoding("utf8")) body += piece;
    print({ method: request.method, path: request.url, headers: request.headers, body });
    if (!existsSync(file)) return;
    const wanted = statSync(file).isDirectory() ? file + request.url : file;
    if (existsSync(wanted)) response.end(readFileSync(wanted));
    else response.writeHead(404).end();
}).listen(port, () => print({ listening: port }));
