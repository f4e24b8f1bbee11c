#pragma once

#include <functional>
#include <string>

#include "base/context.h"
#include "base/log.h"
#include "internal/helper/config.h"
#include "platform/net/interfaces.h"

namespace tarnwel {

// The interface of that name. If the name is empty: the first one that has an IPv4 address and
// leads to a home network, not to this machine's containers or virtual machines. One with the
// default route comes before all others.
Result<net::Interface> pickInterface(const std::string& name);

// The same, but waits until the interface has an address: a board often starts faster than its
// router.
Result<net::Interface> awaitInterface(const Context& context, const std::string& name,
                                      const Logf& logf);

// Waits until another interface has been the better one for 10 s, and returns its name: this one has
// no address any more, or only the other one has the default route. A cable may be pulled for a
// moment.
Result<std::string> awaitOtherInterface(const Context& context, const std::string& name);

// Twelve digits from the interface's hardware address; "" when it has no useful one.
std::string macID(const net::Interface& interface);

// What to open in a browser for the web page that listens here: "http://192.168.1.20:8750". "" if the
// page is for the whole network, but this interface has no IPv4 address.
std::string pageAddress(net::Endpoint page, const net::Interface& interface);

// Gives a function that tells the current address of the web page that listens here.
std::function<helper::Where()> whereFunc(const std::string& address,
                                         std::function<std::string()> pin);

}  // namespace tarnwel
