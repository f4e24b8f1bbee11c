// A web server of static files on port 80: site FOLDER.

import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import { extname, join } from "node:path";

import { print } from "../command-line.mjs";

const types = { ".html": "text/html", ".css": "text/css", ".svg": "image/svg+xml" };

createServer((request, response) => {
    const path = new URL(request.url, "http://site").pathname.replace(/\/$/, "/index.html");
    readFile(join(process.argv[2], path)).then(
        content => response.writeHead(200, { "Content-Type": types[extname(path)] }).end(content),
        () => response.writeHead(404).end());
}).listen(80, () => print({ listening: 80 }));
