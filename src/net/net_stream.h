#pragma once

#include "core/threads/streams.h"
#include "net/exceptions.h"
#include "net/throttle.h"
#include "platform/descriptor_owners.h"

#include <functional>
#include <vector>

// Network connections. One thread at a time uses a stream; its abort interrupts each wait with user_abort.

namespace KL
{

struct resolvedAddress;

struct socketRecord {
    clFD descriptor;
    double timeout = -1;   // for each wait, in seconds; negative for none
    XNetThrottle *throttle = nullptr;
};

enum class socketStage { Created = 1, Connected };
using socketHook = std::function<void(int descriptor, socketStage stage)>;

class netStreamBase : public streamIn, public streamOut
{
public:
    enum connectMode : unsigned { Secure = 1, Plain = 2 };

    netStreamBase() = default;
    netStreamBase(const netStreamBase &) = delete;
    netStreamBase &operator=(const netStreamBase &) = delete;

    virtual void connect(const std::string &host, const std::string &port, connectMode mode) = 0;
    virtual void close() = 0;
    virtual socketRecord &record() = 0;   // the socket that is used for the stream
    virtual void addSocketHook(socketHook hook) = 0;

    size_t read(void *buffer, size_t length) override { return readFully(*this, buffer, length); }
    // Returns the number of bytes written. Stops early if the peer has sent data.
    virtual size_t writeUntilReadable(const void *buffer, size_t length);
    virtual void setTimeout(double seconds) { record().timeout = seconds; }
    virtual void setThrottle(XNetThrottle *throttle) { record().throttle = throttle; }
    virtual bool isOpen() { return record().descriptor.isOpen(); }
    void shutdown(int how);
    void setNoDelay(bool on);
    void checkError();   // throws network_error if the socket has an error
};

// A TCP connection with a non-blocking socket.
class netStream final : public netStreamBase
{
public:
    explicit netStream(int addressFamily = 0) : family_(addressFamily) {}   // 0 for any
    ~netStream() override { close(); }

    // Tries the addresses of the host in order. Throws network_error_connect if all fail.
    void connect(const std::string &host, const std::string &port, connectMode mode = Plain) override;
    void close() override;
    socketRecord &record() override { return record_; }
    void addSocketHook(socketHook hook) override { hooks_.push_back(std::move(hook)); }

    size_t readSome(void *buffer, size_t length) override;
    size_t readNow(void *buffer, size_t length) override;
    void waitRead() override;
    bool canReadNow() override;

    void write(const void *buffer, size_t length) override;
    size_t writeSome(const void *buffer, size_t length) override;
    size_t writeUntilReadable(const void *buffer, size_t length) override;
    void waitWrite() override;
    bool canWriteNow() override;

private:
    void connectTo(const resolvedAddress &address);
    void runHooks(socketStage stage);

    int family_;
    socketRecord record_;
    std::vector<socketHook> hooks_;
};

// Repeats the action after a network_error. The pauses increase from 0.5 s to 10 s. After the time limit, the
// next error is thrown.
void retryOnNetworkError(const std::function<void()> &action, const std::function<void()> &onFailure,
                         double limitSeconds);

// Throws denied if the user forbids online access.
void checkInternetAccess();

}   // namespace KL
