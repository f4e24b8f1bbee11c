// A Matter controller for the command line, based on an independent implementation.
//
//     matter-controller.mjs FOLDER COMMAND...     runs one command
//     matter-controller.mjs FOLDER                runs the commands on standard input, one a line
//
//     commission PASSCODE DISCRIMINATOR           also: commission PAIRING-CODE, or a QR code's text
//     vanish PASSCODE DISCRIMINATOR               begins the same and is gone before the last step
//     abort PASSCODE DISCRIMINATOR                the same, but it gives up in good order and stays
//     knock PASSCODE ADDRESS                      says whether a commissioner is let in there, and leaves
//     read [ENDPOINT [CLUSTER [ATTRIBUTE]]]       "*" stands for all
//     read-unfiltered ...                         the same, and asks for other fabrics' entries too
//     write ENDPOINT CLUSTER ATTRIBUTE VALUE
//     invoke ENDPOINT CLUSTER COMMAND [FIELDS]    "2,4,6": on all of them at once
//     subscribe [ENDPOINT [CLUSTER [ATTRIBUTE [MIN MAX]]]]    reports attributes and events from then on
//     audit                                       reads everything, and says where the lists of it are wrong
//     news                                        reads everything that has changed since the last audit
//     time COMMAND...                             says how many milliseconds it took
//     wait SECONDS
//     remove                                      leaves the fabric
//
// Clusters, attributes and commands go by name (OnOff onOff) or number (0x6 0). Values are JSON, octets in
// them "hex:...". FOLDER keeps the fabric and what is known of the device. The answers are JSON, one object
// a line; a command that fails gives {"error": ...}, and status 1 if it was the last.

import { ControllerBehavior, Environment, Logger, Seconds, ServerNode } from "@matter/main";
import * as clusters from "@matter/main/clusters";
import { Invoke, PhysicalDeviceProperties, Read, Subscribe, Write } from "@matter/main/protocol";
import { Global, QrPairingCodeCodec, Status, TlvAny, TlvInt64, TlvString, TlvUInt64 } from "@matter/main/types";

import { parse, print, run } from "./command-line.mjs";

const [folder, ...command] = process.argv.slice(2);
if (!folder) {
    console.error("matter-controller.mjs FOLDER [COMMAND...]");
    process.exit(2);
}

Logger.level = process.env.MATTER_LOG ?? "error";
Logger.destinations.default.write = text => process.stderr.write(`${text}\n`);
Environment.default.vars.set("storage.path", folder);

// Keeps the given intervals; by default it would lengthen them at random.
const usualBounds = PhysicalDeviceProperties.subscriptionIntervalBoundsFor;
PhysicalDeviceProperties.subscriptionIntervalBoundsFor = options => {
    const bounds = usualBounds(options);
    return { ...bounds, maxIntervalCeiling: options.request?.maxIntervalCeiling ?? bounds.maxIntervalCeiling };
};

const controller = await ServerNode.create({
    id: "controller",
    commissioning: { enabled: false },
    controller: {},
    network: { ble: false, port: 0 },
});
await controller.start();

const known = Object.values(clusters).filter(cluster => cluster?.id !== undefined && cluster.attributes);
const descriptor = 0x1d;
const serverList = 1;
const partsList = 3;
const attributeList = 0xfffb;
const number = text => (/^(0x[0-9a-f]+|\d+)$/i.test(text) ? Number(text) : undefined);

function clusterOf(text) {
    const cluster = known.find(cluster => cluster.name === text || cluster.id === number(text));
    if (!cluster && number(text) === undefined) throw new Error(`no cluster ${text}`);
    return cluster ?? { id: number(text), name: text, attributes: {}, commands: {}, events: {} };
}

function memberOf(members, text) {
    const entry = Object.entries({ ...Global.attributes, ...members }).find(([name, member]) => name === text || member.id === number(text));
    if (!entry && number(text) === undefined) throw new Error(`no member ${text}`);
    return entry ? { name: entry[0], ...entry[1] } : { name: text, id: number(text) };
}

function pathOf([endpoint = "*", cluster = "*", attribute = "*"]) {
    const path = {};
    if (endpoint !== "*") path.endpointId = Number(endpoint);
    if (cluster !== "*") path.clusterId = clusterOf(cluster).id;
    if (attribute !== "*") path.attributeId = memberOf(clusterOf(cluster).attributes, attribute).id;
    return path;
}

function named({ endpointId, clusterId, attributeId, eventId, commandId }) {
    const cluster = clusterOf(`${clusterId}`);
    const path = { endpoint: endpointId, cluster: cluster.name };
    if (attributeId !== undefined) path.attribute = memberOf(cluster.attributes, `${attributeId}`).name;
    if (eventId !== undefined) path.event = memberOf(cluster.events, `${eventId}`).name;
    if (commandId !== undefined) path.command = memberOf(cluster.commands, `${commandId}`).name;
    return path;
}

// Guesses the types in a vendor's own cluster from the value: numbers and texts are enough.
function makersValue(value) {
    if (typeof value !== "number") return TlvString.encodeTlv(value);
    return (value < 0 ? TlvInt64 : TlvUInt64).encodeTlv(value);
}

function plainValue(value) {
    if (!Array.isArray(value) || value[0]?.typeLength === undefined) return value;
    return value.length === 1 ? value[0].value : TlvAny.encode(value);
}

function answerOf({ path, value, data, status, clusterStatus, number }) {
    const answer = named(path);
    if (number !== undefined) answer.number = number;
    if (status !== undefined) answer.status = Status[status] ?? status;
    else answer.value = plainValue(value ?? data) ?? null;
    if (clusterStatus !== undefined) answer.clusterStatus = clusterStatus;
    return answer;
}

const printReport = report => print(answerOf(report));

async function printReports(chunks, label = {}) {
    for await (const chunk of chunks) for await (const report of chunk) print({ ...label, ...answerOf(report) });
}

async function readAll(request) {
    const reports = [];
    for await (const chunk of device().interaction.read({ ...request, includeKnownVersions: true })) {
        for await (const report of chunk) reports.push(report);
    }
    return reports;
}

function device() {
    const peer = [...controller.peers].find(peer => peer.peerAddress);
    if (!peer) throw new Error("no device is commissioned");
    return peer;
}

async function read(path, fabricFilter) {
    const reports = await readAll(Read({ attributes: [pathOf(path)], fabricFilter }));
    reports.forEach(printReport);
}

function commissionUpToTheLastStep(passcode, discriminator, finalizeCommissioning) {
    return controller.peers.commission({
        passcode: Number(passcode),
        discriminator: Number(discriminator),
        finalizeCommissioning,
    });
}

// Compares the lists of endpoints, clusters and attributes with the results of a read of everything.
function contradictions(reports) {
    const wrong = [];
    const compare = (what, listed, found) => {
        const [a, b] = [listed?.value ?? [], found].map(list => [...list].sort((a, b) => a - b).join());
        if (a !== b) wrong.push(`${what}: lists ${a}, has ${b}`);
    };
    const find = (among, attribute) => among?.find(({ path }) => path.attributeId === attribute);
    const endpoints = Map.groupBy(reports, ({ path }) => path.endpointId);
    for (const [endpoint, own] of endpoints) {
        const clusters = Map.groupBy(own, ({ path }) => path.clusterId);
        if (endpoint === 0) {
            compare("parts", find(clusters.get(descriptor), partsList), [...endpoints.keys()].filter(id => id !== 0));
        }
        compare(`clusters of ${endpoint}`, find(clusters.get(descriptor), serverList), clusters.keys());
        for (const [cluster, attributes] of clusters) {
            const delivered = attributes.filter(({ status }) => status === undefined).map(({ path }) => path.attributeId);
            compare(`attributes of ${endpoint}/${cluster}`, find(attributes, attributeList), delivered);
        }
    }
    return { endpoints: endpoints.size, attributes: reports.length, wrong };
}

let versionFilters = [];  // from the last audit

const commands = {
    async commission(code, discriminator) {
        if (String(code).startsWith("MT:")) [{ passcode: code, discriminator }] = QrPairingCodeCodec.decode(code);
        const device = discriminator !== undefined
            ? { passcode: Number(code), discriminator: Number(discriminator) }
            : { pairingCode: code };
        const peer = await controller.peers.commission({ ...device, autoSubscribe: false });
        print({ commissioned: peer.peerAddress.nodeId });
    },
    vanish: (...device) => commissionUpToTheLastStep(...device, () => process.exit()),
    async abort(...device) {
        let reached = false;
        await commissionUpToTheLastStep(...device, async () => {
            reached = true;
            throw new Error("given up");
        }).catch(error => {
            if (!reached) throw error;
        });
        print({ aborted: true });
    },
    async knock(passcode, ip) {
        controller.behaviors.require(ControllerBehavior);
        await controller.act(agent => agent.load(ControllerBehavior));
        const addresses = [{ type: "udp", ip, port: 5540 }];
        const peer = await controller.peers.forDescriptor({ deviceIdentifier: ip, addresses });
        let admitted = false;
        const reason = await peer.commission({
            passcode: Number(passcode),
            timeout: Seconds(5),
            continueCommissioningAfterPase: () => !(admitted = true),
        }).catch(error => error.message);
        await peer.delete();
        print({ admitted, reason });
    },
    read: (...path) => read(path, true),
    "read-unfiltered": (...path) => read(path, false),
    async write(endpoint, cluster, attribute, value) {
        const target = clusterOf(cluster);
        const path = pathOf([endpoint, cluster, attribute]);
        const request = known.includes(target)
            ? Write(Write.Attribute({
                  endpoint: path.endpointId,
                  cluster: target,
                  attributes: memberOf(target.attributes, attribute).name,
                  value: parse(value),
              }))
            : Write({ writes: [{ path, data: makersValue(parse(value)) }] });
        (await device().interaction.write(request)).forEach(printReport);
    },
    async invoke(endpoints, cluster, command, fields) {
        const requests = endpoints.split(",").map(endpoint => Invoke({
            commands: [{
                endpoint: Number(endpoint),
                cluster: clusterOf(cluster),
                command: memberOf(clusterOf(cluster).commands, command).name,
                ...(fields && { fields: parse(fields) }),
            }],
        }));
        await Promise.all(requests.map(request => printReports(device().interaction.invoke(request))));
    },
    async subscribe(endpoint, cluster, attribute, min = 0, max) {
        const wanted = pathOf([endpoint, cluster, attribute]);
        const { endpointId, clusterId } = wanted;
        const request = Subscribe({
            attributes: [wanted],
            events: wanted.attributeId === undefined ? [{ endpointId, clusterId }] : [],
            keepSubscriptions: true,
            minIntervalFloor: Seconds(Number(min)),
            ...(max && { maxIntervalCeiling: Seconds(Number(max)) }),
        });
        const subscription = await device().interaction.subscribe({
            ...request,
            updated: chunks => printReports(chunks, { reported: true }),
            closed: () => print({ subscription: "ended" }),
            keepaliveReceived: () => print({ subscription: "alive" }),
        });
        print({ subscribed: subscription.subscriptionId, maxInterval: subscription.maxInterval });
    },
    async audit() {
        const reports = await readAll(Read({ attributes: [{}] }));
        versionFilters = reports
            .filter(({ path }) => path.attributeId === attributeList)
            .map(({ path: { endpointId, clusterId }, version }) => ({ path: { endpointId, clusterId }, dataVersion: version }));
        print(contradictions(reports));
    },
    async news() {
        const reports = await readAll(Read({ attributes: [{}], versionFilters }));
        const places = reports.map(({ path }) => `${path.endpointId}/${clusterOf(`${path.clusterId}`).name}`);
        print({ news: [...new Set(places)] });
    },
    async time(name, ...words) {
        const begun = performance.now();
        await commands[name](...words);
        print({ took: Math.round(performance.now() - begun) });
    },
    async remove() {
        await device().decommission();
        print({ removed: true });
    },
};

const status = await run(commands, command);
await controller.close();
process.exit(status);
