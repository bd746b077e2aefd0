#include "net/http/authorization.h"

#include "core/md5.h"
#include "core/text/web_text.h"
#include "net/http/request.h"
#include "net/protocol_text.h"

#include <map>
#include <mutex>

namespace KL
{

namespace
{

struct Cache {
    std::mutex Mutex;
    std::map<std::string, challengeList> Challenges;
};

Cache &TheCache()
{
    // Never destroyed, because threads may still use it when the process ends.
    static Cache &cache = *new Cache;
    return cache;
}

using Tokens = std::vector<std::string_view>;

std::optional<std::string> Parameter(const Tokens &tokens, const std::string &name)
{
    for (const std::string_view token : tokens)
        if (startsWithNoCase(token, name + '='))
            return std::string(token.substr(name.size() + 1));
    return std::nullopt;
}

std::optional<std::string> QuotedParameter(const Tokens &tokens, const std::string &name)
{
    const std::string value = Parameter(tokens, name).value_or("");
    const size_t end = value.find('"', 1);
    return value.starts_with('"') && end != value.npos ? std::optional(value.substr(1, end - 1))
                                                       : std::nullopt;
}

std::string Md5Hex(const std::string &text)
{
    MD5Context context;
    MD5Init(context);
    MD5Update(context, text.data(), text.size());
    uint8_t digest[16];
    MD5Final(digest, context);
    return bytesToHex(digest, sizeof digest);
}

std::string Quoted(std::string_view text)
{
    std::string quoted = "\"";
    for (const char c : text)
        quoted.append(c == '"' || c == '\\' ? 1 : 0, '\\') += c;
    return quoted + '"';
}

std::string DigestAuthorization(const std::string &method, const Tokens &challenge,
                                const std::string &credentials, const std::string &uri)
{
    const auto realm = QuotedParameter(challenge, "realm");
    const auto nonce = QuotedParameter(challenge, "nonce");
    const auto qop = QuotedParameter(challenge, "qop");
    const auto opaque = QuotedParameter(challenge, "opaque");
    const std::string algorithm = lowerCase(Parameter(challenge, "algorithm").value_or("md5"));
    const size_t colon = credentials.find(':');
    const std::string user = credentials.substr(0, colon);
    if (colon == credentials.npos || hasControlBytes(user) || !realm || !nonce ||
        (algorithm != "md5" && algorithm != "md5-sess") || (qop && !equalsNoCase(*qop, "auth")))
        throw httpRequest::auth_error();

    const std::string count = "00000001";
    const std::string clientNonce = randomHexString();
    std::string secret = Md5Hex(user + ':' + *realm + credentials.substr(colon));
    if (algorithm == "md5-sess")
        secret = Md5Hex(secret + ':' + *nonce + ':' + clientNonce);
    const std::string protection = qop ? count + ':' + clientNonce + ':' + *qop + ':' : "";
    const std::string response =
        Md5Hex(secret + ':' + *nonce + ':' + protection + Md5Hex(method + ':' + uri));

    std::string value = "Digest username=" + Quoted(user) + ", realm=" + Quoted(*realm) +
                        ", nonce=" + Quoted(*nonce) + ", uri=" + Quoted(uri);
    if (qop)
        value += ", qop=" + *qop + ", nc=" + count + ", cnonce=" + Quoted(clientNonce);
    value += ", response=" + Quoted(response);
    return opaque ? value + ", opaque=" + Quoted(*opaque) : value;
}

}   // namespace

challengeList httpChallengeCache::lookup(const std::string &key)
{
    Cache &cache = TheCache();
    const std::lock_guard lock(cache.Mutex);
    const auto found = cache.Challenges.find(key);
    return found == cache.Challenges.end() ? challengeList() : found->second;
}

void httpChallengeCache::store(const std::string &key, const challengeList &challenges)
{
    Cache &cache = TheCache();
    const std::lock_guard lock(cache.Mutex);
    cache.Challenges[key] = challenges;
}

std::string challengeCacheKey(const urlParts &url)
{
    return url.host + portSuffix(url);
}

std::string basicAuthorization(std::string_view credentials)
{
    return "Basic " + Base64Encode(credentials.data(), credentials.size());
}

std::string httpAuthorization(const std::string &method, const challengeList &challenges,
                              const std::string &credentials, const std::string &uri)
{
    if (challenges.empty())
        return basicAuthorization(credentials);
    const Tokens tokens = splitTokens(challenges.front());
    const std::string scheme = tokens.empty() ? "" : lowerCase(tokens.front());
    if (scheme == "basic")
        return basicAuthorization(credentials);
    if (scheme == "digest")
        return DigestAuthorization(method, tokens, credentials, uri);
    throw httpRequest::auth_error();
}

}   // namespace KL
