// The values of the HomeKit Data Stream that a hub writes and reads.

const [yes, no, terminator, nothing, minusOne, zero] = [0x01, 0x02, 0x03, 0x04, 0x07, 0x08];
const [integer, text, sizedText, data, sizedData] = [0x30, 0x40, 0x61, 0x70, 0x91];
const [array, dictionary] = [0xd0, 0xe0];
const terminated = 15;  // replaces a count

// Encodes whole numbers of 32 bits, short texts, and dictionaries of them.
export function marshal(value) {
    if (typeof value === "number") return Buffer.from([integer + 2, ...Buffer.from(Int32Array.of(value).buffer)]);
    if (typeof value === "string") return Buffer.from([text + value.length, ...Buffer.from(value)]);
    const entries = Object.entries(value).flat().map(marshal);
    return Buffer.concat([Buffer.of(dictionary + terminated), ...entries, Buffer.of(terminator)]);
}

export function unmarshal(octets) {
    let at = 0;
    const take = size => {
        if (at + size > octets.length) throw new Error("a value is cut short");
        return octets.subarray(at, (at += size));
    };
    const sized = width => take(take(1 << width).readUIntLE(0, 1 << width));
    const several = (count, each) => {
        const all = [];
        while (count === terminated ? octets[at] !== terminator : all.length < count) all.push(each());
        if (count === terminated) take(1);
        return all;
    };

    function value() {
        const [tag] = take(1);
        const within = (first, count) => tag >= first && tag < first + count;
        if (tag === yes || tag === no) return tag === yes;
        if (tag === nothing) return null;
        if (within(minusOne, 41)) return tag - zero;
        if (within(integer, 3)) return take(1 << (tag - integer)).readIntLE(0, 1 << (tag - integer));
        if (tag === integer + 3) return Number(take(8).readBigInt64LE());
        if (within(text, 33)) return take(tag - text).toString();
        if (within(sizedText, 3)) return sized(tag - sizedText).toString();
        if (within(data, 33)) return take(tag - data);
        if (within(sizedData, 3)) return sized(tag - sizedData);
        if (within(array, 16)) return several(tag - array, value);
        if (within(dictionary, 16)) return Object.fromEntries(several(tag - dictionary, () => [value(), value()]));
        throw new Error(`a camera writes no tag 0x${tag.toString(16)}`);
    }

    const whole = value();
    if (at < octets.length) throw new Error("octets are left over");
    return whole;
}
