// The XML documents of a Reolink camera.

const declaration = '<?xml version="1.0" encoding="UTF-8" ?>\n';

// Members become elements; a list repeats its element.
function elements(members, attributes = "") {
    return Object.entries(members).flatMap(([name, values]) => [values].flat().map(value =>
        `<${name}${attributes}>${typeof value === "object" ? `\n${elements(value)}` : value}</${name}>\n`)).join("");
}

export const body = members => `${declaration}<body>\n${elements(members, ' version="1.1"')}</body>\n`;
export const extension = members => declaration + elements({ Extension: members }, ' version="1.1"');
export const textOf = (document, name) => document.match(new RegExp(`<${name}>(.*?)</${name}>`, "s"))?.[1];

const encodeTable = [
    { type: "mainStream", framerateTable: "15,12,10,8", bitrateTable: "1024,2048,3072" },
    { type: "subStream", framerateTable: "15,10,7", bitrateTable: "128,256,512" },
];

// By the command that reads it: the command that writes it, whether it is asked of the host, and its first text.
export const documents = {
    26: { write: 25, text: body({
        VideoInput: { channelId: 0, bright: 128, contrast: 128, saturation: 128, hue: 128, sharpen: 128 },
        InputAdvanceCfg: { channelId: 0, mirror: 0, flip: 0, PowerLineFrequency: { mode: "50hz", enable: 0 }, DayNight: { mode: "auto" } },
    }) },
    42: { write: 43, host: true, text: body({ Email: {
        smtpServer: "", userName: "", password: "", address1: "", address2: "", address3: "", smtpPort: 465, sendNickname: "",
        attachment: 1, attachmentType: "picture", textType: "withText", ssl: 1, interval: 30, senderMaxLen: 32, pwdMaxLen: 31,
    } }) },
    56: { write: 57, text: body({ Compression: {
        channelId: 0,
        mainStream: { width: 2560, height: 1440, frame: 10, bitRate: 2048 },
        subStream: { width: 640, height: 360, frame: 10, bitRate: 256 },
    } }) },
    104: { write: 105, host: true, text: body({ SystemGeneral: {
        timeZone: -3600, osdFormat: "DMY", year: 2024, month: 3, day: 5, hour: 7, minute: 8, second: 9, timeFormat: 0,
    } }) },
    146: { host: true, text: body({ StreamInfoList: { StreamInfo: { channelBits: 1, encodeTable } } }) },
    151: { host: true, text: body({ AbilityInfo: { userName: "admin", image: { subModule: { channelId: 0, abilityValue: "ispBasic_rw, ledState_rw" } } } }) },
    199: { host: true, text: body({ Support: { item: { chnID: 0, ledCtrl: 0x1010 } } }) },
    208: { write: 209, text: body({ LedState: { channelId: 0, state: "auto", IRLedBrightness: 100, lightState: "open" } }) },
    212: { write: 213, text: body({ rfAlarmCfg: { rfID: 0, enable: 1, sensiValue: 21, reduceFalseAlarm: 0 } }) },
    217: { write: 216, text: body({ EmailTask: {
        channelId: 0, enable: 0, typeScheduleList: { item: ["MD", "Normal", "people"].map(type => ({ type, valueTable: "0".repeat(168) })) },
    } }) },
    232: { write: 231, text: body({ AudioTask: { channelId: 0, enable: 0 } }) },
    264: { write: 265, text: body({ audioCfg: { channelId: 0, volume: 80 } }) },
    289: { write: 290, text: body({ FloodlightTask: { channel: 0, alarmMode: 1, enable: 1, brightness_cur: 85, brightness_min: 1, brightness_max: 100 } }) },
    299: { write: 300, text: body({ AiCfg: { channelId: 0, smartTrack: 0 } }) },
    806: { write: 807, host: true, text: body({ HaCfg: { enable: 0, url: "", verify_cert: 0 } }) },
};
