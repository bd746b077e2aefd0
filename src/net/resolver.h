#pragma once

#include <string>
#include <vector>

#include <sys/socket.h>

namespace KL
{

struct resolvedAddress {
    int family;
    int type;
    int protocol;
    sockaddr_storage address;
    socklen_t length;
};

// The TCP addresses of a host, in the resolver's order. Temporary failures are retried within the time limit
// (seconds; negative for none). Abortable. Throws network_error when there is no address.
std::vector<resolvedAddress> resolveAddresses(const std::string &host, const std::string &port,
                                              double timeout, int family = AF_UNSPEC);

}   // namespace KL
