#pragma once

#include "core/exceptions.h"

namespace KL
{

VELLUMSONG_EXCEPTION(network_error_connect, network_error, "could not connect");
VELLUMSONG_EXCEPTION(exception_network_authentication, std::runtime_error, "Network authentication error");
VELLUMSONG_EXCEPTION(invalid_url, invalid_input, "invalid URL");
VELLUMSONG_EXCEPTION(invalid_proxy_url, invalid_url, "invalid proxy URL");
VELLUMSONG_EXCEPTION(denied, std::runtime_error, "access denied");
VELLUMSONG_EXCEPTION(not_implemented, std::runtime_error, "not implemented");

}   // namespace KL
