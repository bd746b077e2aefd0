/*
 * Verifies an Ed25519 signature with OpenSSL, returning false for a malformed key as well as for a
 * wrong signature.
 */
#include "net/module/entries.h"

#include <memory>

#include <openssl/evp.h>

static const unsigned char *Bytes(std::string_view text)
{
    return reinterpret_cast<const unsigned char *>(text.data());
}

bool VerifyEd25519(std::string_view publicKey, std::string_view signature,
                   std::span<const unsigned char> message)
{
    // Null unless the key has 32 bytes; the && chain then stops before using it.
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, Bytes(publicKey), publicKey.size()),
        EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // Ed25519 does its own hashing, so no digest is named. Errors can be negative, hence the
    // comparison with 1.
    return key && context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), Bytes(signature), signature.size(), message.data(),
                            message.size()) == 1;
}
