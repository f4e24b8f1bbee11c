/*
 * Carries a status inside an Error as a typed field, so that StatusOf finds by type what Fail put
 * in and needn't parse the message.
 */
#include "homekit/hap/status.h"

#include "base/text.h"

namespace tarnwel::hap {

namespace {

struct statusFields : ErrorFields {
    explicit statusFields(Status status) : status(status) {}
    Status status;
};

}  // namespace

Error Fail(Status status) {
    return {Format("hap: status {}", static_cast<int>(status)),
            std::make_shared<statusFields>(status)};
}

Status StatusOf(const Error& error) {
    const auto* fields = As<statusFields>(error);
    return fields != nullptr ? fields->status : Status::Unreachable;
}

}  // namespace tarnwel::hap
