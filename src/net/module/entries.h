#pragma once

#include <cstddef>
#include <span>
#include <string_view>

// The client's side of a TLS connection, without any input or output: the caller carries the records. So
// OpenSSL never calls back, and no exception passes through it.
class TlsSession
{
public:
    enum class Status { Done, NeedsRecords, Closed, Failed };

    virtual ~TlsSession() = default;

    virtual Status Handshake() = 0;
    virtual Status Read(void *buffer, size_t length, size_t &count) = 0;
    virtual Status Write(const void *buffer, size_t length) = 0;
    virtual void Close() = 0;
    virtual bool HasUnreadData() const = 0;   // a part of a record counts

    virtual bool PutRecords(const void *bytes, size_t count) = 0;   // from the server
    virtual size_t TakeRecords(void *buffer, size_t length) = 0;    // for the server
};

// What the program looks up in the module, by names without decoration.
extern "C" {
// A session that accepts only a trusted certificate for the host name or IP address. Null when there can be
// none.
TlsSession *MakeTlsSession(const char *host);
bool VerifyEd25519(std::string_view publicKey, std::string_view signature,
                   std::span<const unsigned char> message);
}
