/*
 * Gives the ways in which sessions and exchanges fail fixed identities, which calls return
 * directly and the event loop hands to a caller that waits for a message.
 */
#pragma once

#include "base/error.h"

namespace tarnwel::transport {

inline constexpr ErrorKind ErrNodeClosed{"transport: node closed"};  // or only the session
inline constexpr ErrorKind ErrNoAck{"transport: no acknowledgement"};
inline constexpr ErrorKind ErrExchangeClosed{"transport: exchange closed"};
inline constexpr ErrorKind ErrOutstanding{
    "transport: a reliable message is already outstanding on this exchange"};
inline constexpr ErrorKind ErrGroupNoExchange{
    "transport: group messages have no exchange to reply on"};

}  // namespace tarnwel::transport
