#pragma once

#include "net/url.h"

#include <vector>

// Basic (RFC 7617) and Digest (RFC 7616, MD5 with qop "auth" or none) authentication.

namespace KL
{

using challengeList = std::vector<std::string>;   // the values of WWW-Authenticate or Proxy-Authenticate

// What servers and proxies have asked of this process, so that later requests bring their credentials at
// once.
namespace httpChallengeCache
{
challengeList lookup(const std::string &key);
void store(const std::string &key, const challengeList &challenges);
}   // namespace httpChallengeCache

std::string challengeCacheKey(const urlParts &url);

std::string basicAuthorization(std::string_view credentials);
// The answer to the first challenge; Basic when there is none. Throws httpRequest::auth_error when it can't
// be answered.
std::string httpAuthorization(const std::string &method, const challengeList &challenges,
                              const std::string &credentials, const std::string &uri);

}   // namespace KL
