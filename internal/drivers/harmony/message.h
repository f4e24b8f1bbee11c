#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/json/record.h"

// What a hub says, and is told. Its ids and codes come as numbers or as texts; here all are texts.
namespace tarnwel::harmony {

// What it takes to open a session with a hub.
struct Hub {
    std::string RemoteID;
    std::string Domain;
};

struct Activity {
    std::string ID;
    std::string Label;
};

void Describe(json::Fields& fields, Activity& activity);

inline constexpr const char* AllOff = "-1";  // the activity of a hub that runs none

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

// Of an answer's Data.
Result<std::vector<Activity>> ParseConfig(const json::Value& data);
Result<std::string> ParseCurrentActivity(const json::Value& data);

struct Answer {
    std::string ID;  // the request's
    Result<json::Value> Data;
};

struct ActivityChanged {
    std::string ID;
};

// The first is all that is malformed or of no interest.
using Message = std::variant<std::monostate, Answer, ActivityChanged>;
Message ParseMessage(std::string_view text);

}  // namespace tarnwel::harmony
