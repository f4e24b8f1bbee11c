#pragma once

#include <cstdint>
#include <string>

#include "platform/json/record.h"

namespace tarnwel::push {

// The result of a registration. Keep it private, and pass it back unchanged.
struct Credentials {
    std::string AppID;
    uint64_t AndroidID = 0;
    std::string Endpoint;
    uint64_t SecurityToken = 0;
    std::string Token;  // a sender addresses this receiver by it
    Bytes PrivateKey;
    Bytes PublicKey;
    Bytes AuthSecret;

    bool operator==(const Credentials&) const = default;
};

inline void Describe(json::Fields& fields, Credentials& credentials) {
    fields("appId", credentials.AppID);
    fields("androidId", credentials.AndroidID);
    fields("endpoint", credentials.Endpoint);
    fields("securityToken", credentials.SecurityToken);
    fields("token", credentials.Token);
    fields("privateKey", credentials.PrivateKey);
    fields("publicKey", credentials.PublicKey);
    fields("authSecret", credentials.AuthSecret);
}

}  // namespace tarnwel::push
