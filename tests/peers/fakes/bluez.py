"""The Bluetooth daemon, with Reolink cameras that wait for their Wi-Fi: bluez.py BUS_ADDRESS CAMERAS.

CAMERAS is a JSON list of {name, piece: the octets in one notification, code: its answer}. It prints {listening},
{called: METHOD, on: NAME}, {hello: the MTU} and {command: TEXT, on: NAME}.

Before every answer an impostor on the bus sends a notification of its own, which would spoil the exchange.
"""

import hashlib
import json
import os
import struct
import sys

import dbus
import dbus.service
from cryptography.hazmat.primitives.asymmetric import ec
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat
from dbus.lowlevel import SignalMessage
from dbus.mainloop.glib import DBusGMainLoop
from gi.repository import GLib

ADAPTER, DEVICE = "org.bluez.Adapter1", "org.bluez.Device1"
SERVICE, CHARACTERISTIC = "org.bluez.GattService1", "org.bluez.GattCharacteristic1"
VERSION, NONCE, CAMERA_KEY, RANDOM, CLIENT_KEY, MTU, JSON = 1, 2, 3, 4, 5, 6, 100001

DBusGMainLoop(set_as_default=True)
bus, impostor = dbus.bus.BusConnection(sys.argv[1]), dbus.bus.BusConnection(sys.argv[1])


def say(**message):
    print(json.dumps(message), flush=True)


def record(kind, value):
    return struct.pack("<II", kind, len(value)) + value


def records(octets):
    found = {}
    while octets:
        kind, length = struct.unpack_from("<II", octets)
        found[kind], octets = octets[8 : 8 + length], octets[8 + length :]
    return found


class Characteristic(dbus.service.Object):
    def __init__(self, path, camera):
        super().__init__(bus, path)
        self.path, self.camera, self.notifying = path, camera, False

    @dbus.service.method(CHARACTERISTIC)
    def StartNotify(self):
        self.notifying, self.cipher = True, None
        self.key, self.nonce = ec.generate_private_key(ec.SECP256R1()), os.urandom(32)

    @dbus.service.method(CHARACTERISTIC)
    def StopNotify(self):
        say(called="StopNotify", on=self.camera["name"])
        self.notifying = False

    @dbus.service.method(CHARACTERISTIC, in_signature="aya{sv}", byte_arrays=True)
    def WriteValue(self, frame, options):
        assert self.notifying and options["type"] == "request"
        assert struct.unpack_from("<I", frame)[0] == len(frame) - 4
        if self.cipher:
            return self.join(records(self.cipher.decryptor().update(frame[4:]))[JSON].decode())
        given = records(frame[4:])
        if MTU in given:
            say(hello=struct.unpack("<I", given[MTU])[0])
            self.send(record(NONCE, self.nonce))
            return self.send(record(CAMERA_KEY, self.key.public_key().public_bytes(Encoding.X962, PublicFormat.UncompressedPoint)))
        theirs = ec.EllipticCurvePublicKey.from_encoded_point(ec.SECP256R1(), given[CLIENT_KEY])
        derived = hashlib.pbkdf2_hmac("sha256", self.nonce + given[RANDOM], self.key.exchange(ec.ECDH(), theirs), 10000, 32)
        self.cipher = Cipher(algorithms.AES(derived[:16]), modes.CFB(derived[16:]))

    def join(self, command):
        say(command=command, on=self.camera["name"])
        answer = json.dumps({"rep": 4, "data": {"code": self.camera.get("code", 0)}})
        self.send(record(VERSION, struct.pack("<I", 1)))
        self.send(self.cipher.encryptor().update(record(JSON, answer.encode())))

    def send(self, payload):
        for name in impostor.list_names():
            if name.startswith(":"):
                self.notify(impostor, b"\xff\xff\xff\xff", to=name)
        impostor.list_names()  # by whose answer those have gone through the bus
        frame, piece = struct.pack("<I", len(payload)) + payload, self.camera.get("piece", 182)
        for at in range(0, len(frame), piece):
            self.notify(bus, frame[at : at + piece])

    def notify(self, connection, octets, to=None):
        signal = SignalMessage(self.path, "org.freedesktop.DBus.Properties", "PropertiesChanged")
        if to:
            signal.set_destination(to)
        signal.append(CHARACTERISTIC, {"Value": dbus.ByteArray(octets)}, [], signature="sa{sv}as")
        connection.send_message(signal)


class Device(dbus.service.Object):
    def __init__(self, number, camera):
        self.path, self.address = f"/org/bluez/hci0/dev_{number}", f"EC:71:DB:00:00:0{number}"
        super().__init__(bus, self.path)
        self.name, self.connected = camera["name"], False
        self.characteristic = Characteristic(f"{self.path}/service1/char2", camera)

    @dbus.service.method(DEVICE)
    def Connect(self):
        say(called="Connect", on=self.name)
        self.connected = True

    @dbus.service.method(DEVICE)
    def Disconnect(self):
        say(called="Disconnect", on=self.name)
        self.connected = False

    def objects(self):
        own = {
            "Address": self.address,
            "Name": self.name,
            "RSSI": dbus.Int16(-61),
            "ManufacturerData": dbus.Dictionary({76: dbus.ByteArray(b"\x02\x15\x01")}, signature="qv"),
            "UUIDs": dbus.Array([], signature="s"),
            "Connected": self.connected,
            "ServicesResolved": self.connected,
        }
        inside = {
            f"{self.path}/service1": {SERVICE: {"UUID": "3D24BFFF-0BCB-08BD-E5FC-0647025B2DCE"}},
            self.characteristic.path: {CHARACTERISTIC: {"UUID": "0000aaaa-0000-1000-8000-00805f9b34fb", "MTU": dbus.UInt16(185)}},
        }
        return {self.path: {DEVICE: own}, **(inside if self.connected else {})}


class Adapter(dbus.service.Object):
    heard = False

    @dbus.service.method(ADAPTER, in_signature="a{sv}")
    def SetDiscoveryFilter(self, wanted):
        assert wanted == {"Transport": "le"}

    @dbus.service.method(ADAPTER)
    def StartDiscovery(self):
        say(called="StartDiscovery")
        self.heard = True

    @dbus.service.method(ADAPTER)
    def StopDiscovery(self):
        say(called="StopDiscovery")


class Root(dbus.service.Object):
    @dbus.service.method("org.freedesktop.DBus.ObjectManager", out_signature="a{oa{sa{sv}}}")
    def GetManagedObjects(self):
        objects = {"/org/bluez/hci0": {ADAPTER: {"Powered": True}}}
        for device in devices if adapter.heard else []:
            objects.update(device.objects())
        return objects


adapter, root = Adapter(bus, "/org/bluez/hci0"), Root(bus, "/")
devices = [Device(number, camera) for number, camera in enumerate(json.loads(sys.argv[2]))]
bus.request_name("org.bluez")
say(listening=True)
GLib.MainLoop().run()
