#pragma once

#include <chrono>
#include <memory>

#include <systemd/sd-bus.h>

// A connection to D-Bus for the services in this folder. If there is no bus, every call fails immediately.
class Bus
{
public:
    enum class Kind { Session, System };
    struct Unreference {
        void operator()(sd_bus_message *message) const { sd_bus_message_unref(message); }
    };
    using Message = std::unique_ptr<sd_bus_message, Unreference>;
    struct Method {
        const char *Service, *Path, *Interface, *Name;
    };

    explicit Bus(Kind kind, std::chrono::microseconds timeLimit = std::chrono::seconds(2));
    ~Bus() { sd_bus_close_unref(bus_); }
    Bus(const Bus &) = delete;
    Bus &operator=(const Bus &) = delete;

    // Takes the arguments in the format of sd_bus_message_append. Returns the reply, or null on failure.
    Message Call(const Method &method, const char *types, ...);
    sd_bus *Handle() const { return bus_; }

private:
    sd_bus *bus_ = nullptr;
    std::chrono::microseconds timeLimit_;
};
