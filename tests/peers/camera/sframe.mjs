// Decrypts SFrame (RFC 9605), with HomeKit's suites of AES-256-CTR and HMAC-SHA-512.

import { strict as assert } from "node:assert";
import { createDecipheriv, createHmac, hkdfSync } from "node:crypto";

const tagSizes = { 6: 10, 8: 4 };

const big = (size, number) => Buffer.from(number.toString(16).padStart(2 * size, "0"), "hex");
const hkdf = (secret, salt, info, size) => Buffer.from(hkdfSync("sha512", secret, salt, info, size));

// Section 4.3: each half of the first octet is either a small number or the length of a number that follows.
function parseHeader(frame) {
    let size = 1;
    const [keyID, counter] = [frame[0] >> 4, frame[0] & 15].map(half =>
        half < 8 ? half : parseInt(frame.toString("hex", size, (size += half - 7)), 16));
    return { keyID, counter, size };
}

// Gives a function that decrypts the frames of one RTP stream: {counter, plain}.
export function opener({ suite, baseKey, keyID, ssrc }) {
    const streamKey = hkdf(baseKey, big(4, ssrc), "SFrame 1.0 RTP Stream", 64);
    const label = what => Buffer.concat([Buffer.from(`SFrame 1.0 Secret ${what} `), big(8, keyID), big(2, suite)]);
    const [key, salt] = [hkdf(streamKey, "", label("key"), 96), hkdf(streamKey, "", label("salt"), 12)];
    const tagSize = tagSizes[suite];

    return frame => {
        const { counter, size, ...named } = parseHeader(frame);
        assert.equal(named.keyID, keyID, "the key's ID");
        const [header, sealed, tag] = [frame.subarray(0, size), frame.subarray(size, -tagSize), frame.subarray(-tagSize)];
        const nonce = big(12, counter).map((octet, n) => octet ^ salt[n]);
        const signed = Buffer.concat([big(8, size), big(8, sealed.length), big(8, tagSize), nonce, header, sealed]);
        const sum = createHmac("sha512", key.subarray(32)).update(signed).digest();
        assert(sum.subarray(0, tagSize).equals(tag), `the tag of frame ${counter} is wrong`);
        const cipher = createDecipheriv("aes-256-ctr", key.subarray(0, 32), Buffer.concat([nonce, big(4, 0)]));
        return { counter, plain: cipher.update(sealed) };
    };
}
