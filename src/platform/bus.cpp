/*
 * Connects to D-Bus and sends blocking method calls, with time limits for both. A failed
 * connection leaves bus_ null, which Call tests first, so users of the class need to check only
 * the reply.
 */
#include "platform/bus.h"

#include <cstdarg>

Bus::Bus(Kind kind, std::chrono::microseconds timeLimit) : timeLimit_(timeLimit)
{
    if ((kind == Kind::Session ? sd_bus_open_user(&bus_) : sd_bus_open_system(&bus_)) < 0)
        return;
    // sd_bus_call would wait up to 90 seconds for a bus that accepts the connection but never replies.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    while (sd_bus_is_ready(bus_) <= 0) {
        const int processed = sd_bus_process(bus_, nullptr);
        if (processed < 0 || std::chrono::steady_clock::now() > end) {
            // sd_bus_close_unref returns null, which marks the connection as failed.
            bus_ = sd_bus_close_unref(bus_);
            return;
        }
        // Nothing was left to process, so this sleeps for up to 100 ms before the time is checked
        // again.
        if (processed == 0)
            sd_bus_wait(bus_, 100'000);
    }
}

Bus::Message Bus::Call(const Method &method, const char *types, ...)
{
    sd_bus_message *raw = nullptr;
    if (!bus_ || sd_bus_message_new_method_call(bus_, &raw, method.Service, method.Path, method.Interface,
                                                method.Name) < 0)
        return nullptr;
    // Owning the message here releases it on each of the returns below.
    const Message call(raw);
    va_list arguments;
    va_start(arguments, types);
    const int appended = sd_bus_message_appendv(call.get(), types, arguments);
    va_end(arguments);
    sd_bus_message *reply = nullptr;
    if (appended < 0 ||
        sd_bus_call(bus_, call.get(), static_cast<uint64_t>(timeLimit_.count()), nullptr, &reply) < 0)
        return nullptr;
    return Message(reply);
}
