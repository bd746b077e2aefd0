#pragma once

#include <cstddef>
#include <span>
#include <string_view>

// The client side of a TLS connection. It does no input or output itself: the caller transfers the records.
// OpenSSL therefore never calls back into the program, and no exception has to pass through it.
class TlsSession
{
public:
    enum class Status { Done, NeedsRecords, Closed, Failed };

    virtual ~TlsSession() = default;

    virtual Status Handshake() = 0;
    virtual Status Read(void *buffer, size_t length, size_t &count) = 0;
    virtual Status Write(const void *buffer, size_t length) = 0;
    virtual void Close() = 0;
    virtual bool HasUnreadData() const = 0;   // also true for an incomplete record

    virtual bool PutRecords(const void *bytes, size_t count) = 0;   // data received from the server
    virtual size_t TakeRecords(void *buffer, size_t length) = 0;    // data to send to the server
};

// The functions that the program looks up in the module by name.
extern "C" {
// Creates a session that accepts only trusted certificates for this host name or IP address. Returns null on
// failure.
TlsSession *MakeTlsSession(const char *host);
bool VerifyEd25519(std::string_view publicKey, std::string_view signature,
                   std::span<const unsigned char> message);
}
