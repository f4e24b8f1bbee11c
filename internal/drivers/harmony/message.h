#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/json/record.h"

// A hub's messages. Its ids and codes are numbers or texts; here all are texts.
namespace tarnwel::harmony {

// The data for opening a session with a hub.
struct Hub {
    std::string RemoteID;
    std::string Domain;
};

struct Activity {
    std::string ID;
    std::string Label;
};

void Describe(json::Fields& fields, Activity& activity);

inline constexpr const char* AllOff = "-1";  // the current activity while none runs

inline constexpr std::string_view ProvisionRequest =
    R"({"id":1,"cmd":"setup.account?getProvisionInfo","params":{}})";
Result<Hub> ParseProvision(std::string_view body);

struct Request {
    std::string_view Command;
    json::Value Params;

    std::string Encode(const Hub& hub, const std::string& id) const;
};

Request GetConfig();
Request GetCurrentActivity();
Request RunActivity(const std::string& id);

// Reads the Data of an answer.
Result<std::vector<Activity>> ParseConfig(const json::Value& data);
Result<std::string> ParseCurrentActivity(const json::Value& data);

struct Answer {
    std::string ID;  // the request's id
    Result<json::Value> Data;
};

struct ActivityChanged {
    std::string ID;
};

// monostate stands for malformed and irrelevant messages.
using Message = std::variant<std::monostate, Answer, ActivityChanged>;
Message ParseMessage(std::string_view text);

}  // namespace tarnwel::harmony
