#pragma once

#include "base/error.h"

namespace tarnwel::hap {

// HomeKit's result codes for one characteristic. A driver's callback chooses the code that the
// controller sees by returning one as its error, alone or wrapped: `return Fail(Status::Busy);`.
enum class Status : int {
    Ok = 0,
    InsufficientPrivileges = -70401,
    Unreachable = -70402,
    Busy = -70403,
    ReadOnly = -70404,
    WriteOnly = -70405,
    NoEvents = -70406,
    OutOfResources = -70407,
    NoSuchResource = -70409,
    InvalidValue = -70410,
};

Error Fail(Status status);  // "hap: status -70403"

// The code in the error; Unreachable when there is none.
Status StatusOf(const Error& error);

}  // namespace tarnwel::hap
