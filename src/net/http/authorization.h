#pragma once

#include "net/url.h"

#include <vector>

// Basic (RFC 7617) and Digest authentication (RFC 7616, MD5 with qop "auth" or none).

namespace KL
{

using challengeList = std::vector<std::string>;   // the values of WWW-Authenticate or Proxy-Authenticate

// Stores the challenges of servers and proxies, so that later requests can send credentials immediately.
namespace httpChallengeCache
{
challengeList lookup(const std::string &key);
void store(const std::string &key, const challengeList &challenges);
}   // namespace httpChallengeCache

std::string challengeCacheKey(const urlParts &url);

std::string basicAuthorization(std::string_view credentials);
// Returns the authorization for the first challenge, or Basic without a challenge. Throws
// httpRequest::auth_error if the first one is not supported, even if others are.
std::string httpAuthorization(const std::string &method, const challengeList &challenges,
                              const std::string &credentials, const std::string &uri);

}   // namespace KL
