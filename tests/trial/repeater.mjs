// A Wi-Fi repeater: the box sees the repeater's hardware address for every device behind it.
//
//     const repeater = await startRepeater(home, box);
//     await repeater.take("192.168.77.20");       // the device with this address is behind it now
//     await repeater.release("192.168.77.20");    // it has roamed to the router, or has no power

export async function startRepeater(home, box, name = "repeater") {
    const host = home.host(name);
    await host.run(["sh", "-c", "cd /proc/sys/net/ipv4 && echo 1 >ip_forward && echo 0 | tee conf/*/send_redirects"]);
    const [mac] = (await host.run(["cat", "/sys/class/net/eth0/address"])).stdout.split("\n");
    const neighbor = (...words) => box.host.run(["ip", "neighbour", ...words, "dev", "eth0"]);
    return {
        take: address => neighbor("replace", address, "lladdr", mac, "nud", "permanent"),
        release: address => neighbor("delete", address),
    };
}
