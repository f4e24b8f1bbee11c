/*
 * Turns parsed messages into lines of text, so that a test can compare a whole message with one
 * string. The show() for a response goes through questions, answers and additional records in that
 * order and leaves each record to the other show(). Errors become text too, so a broken message
 * appears in the comparison.
 */
#pragma once

#include <string>
#include <vector>

#include "base/text.h"
#include "platform/mdns/message.h"

// Messages as text, for the tests.

namespace tarnwel::mdns {

inline std::string showType(uint16_t type) {
    switch (type) {
        case TypeA: return "A";
        case TypePTR: return "PTR";
        case TypeTXT: return "TXT";
        case TypeAAAA: return "AAAA";
        case TypeSRV: return "SRV";
        case TypeAny: return "ANY";
        // A type without a name here shows its number: 47 gives "type47".
        default: return Format("type{}", type);
    }
}

inline std::string showData(const Record& record) {
    // Read for each type, but its value or error counts only for PTR and SRV.
    const auto target = record.Target();
    switch (record.Type) {
        case TypeA:
        case TypeAAAA: return record.HostAddress().Text();
        case TypePTR: return target ? target->String() : target.error().Text();
        case TypeSRV:
            return target ? Format("{}:{}", target->String(), record.ServerPort())
                          : target.error().Text();
        default: return Quote(AsText(record.Data));
    }
}

// For example "lamp.local. A 120! 10.0.0.7". "!" means that the record replaces earlier ones.
inline std::string show(const Record& record) {
    return Format("{} {} {}{} {}", record.Name.String(), showType(record.Type), record.TTL,
                  (record.Class & TopBit) != 0 ? "!" : "", showData(record));
}

// One line for each question and record: "?" for a question, "+" for an additional record.
inline std::string show(const Result<Response>& response) {
    if (!response) return response.error().Text();
    std::string text;
    // Multicast answers have ID 0 and show no such line.
    if (response->ID != 0) text += Format("#{}\n", response->ID);
    for (const auto& question : response->Questions) {
        text += Format("? {} {}\n", question.Name.String(), showType(question.Type));
    }
    for (const auto& record : response->Answers) text += show(record) + "\n";
    for (const auto& record : response->Additional) text += "+ " + show(record) + "\n";
    return text;
}

}  // namespace tarnwel::mdns
