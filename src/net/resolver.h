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

// Returns the TCP addresses of a host in the order of the resolver. Temporary failures are retried until the
// timeout (in seconds; negative for none). The thread can be aborted. Throws network_error if there is no
// address.
std::vector<resolvedAddress> resolveAddresses(const std::string &host, const std::string &port,
                                              double timeout, int family = AF_UNSPEC);

}   // namespace KL
