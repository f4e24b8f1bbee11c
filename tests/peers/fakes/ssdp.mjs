// A device that answers SSDP searches: ssdp NAME.

import { createSocket } from "node:dgram";

import { print } from "../command-line.mjs";

const socket = createSocket("udp4");
socket.on("message", (question, { address, port }) => {
    print({ asked: `${question}` });
    socket.send(`HTTP/1.1 200 OK\r\nEXT:\r\nSERVER: ${process.argv[2]}\r\nST: upnp:rootdevice\r\n\r\n`, port, address);
});
socket.bind(1900, () => {
    socket.addMembership("239.255.255.250");
    print({ listening: 1900 });
});
