#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/context.h"
#include "base/log.h"
#include "internal/helper/config.h"
#include "platform/net/interfaces.h"

namespace tarnwel {

// The interface of that name. If the name is empty: the best one that has an IPv4 address and leads
// to a home network, not to this machine's containers or virtual machines. VPNs of the kind TAP
// come last. Of the others, those with a private IPv4 address come first, and among equals one with
// the default route.
Result<net::Interface> pickInterface(const std::string& name);

// The same, but waits until the interface has an address: a board often starts faster than its
// router.
Result<net::Interface> awaitInterface(const Context& context, const std::string& name,
                                      const Logf& logf);

// The one to use in place of the interface of that name, or nothing if that is as good.
std::optional<std::string> findOther(const std::string& name);

// Waits until findOther has named another interface for 10 s, and returns it. A cable may be pulled
// for a moment.
Result<std::string> awaitOtherInterface(const Context& context, const std::string& name);

// Twelve digits from the interface's hardware address; "" when it has no useful one.
std::string macID(const net::Interface& interface);

// What to open in a browser for the web page that listens here: "http://192.168.1.20:8750". "" if
// the page is for the whole network, but this interface has no IPv4 address.
std::string pageAddress(net::Endpoint page, const net::Interface& interface);

// Gives a function that tells the current address of the web page that listens here.
std::function<helper::Where()> whereFunc(const std::string& address,
                                         std::function<std::string()> pin);

}  // namespace tarnwel
