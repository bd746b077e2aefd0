/*
 * Asks the desktop portal over the session bus for the color scheme and returns nothing if no
 * usable answer arrives.
 */
#include "platform/color_scheme.h"

#include "platform/bus.h"

std::optional<bool> PrefersDarkColors()
{
    constexpr Bus::Method read = {"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                  "org.freedesktop.portal.Settings", "Read"};
    constexpr uint32_t dark = 1;
    Bus bus(Bus::Kind::Session);
    const Bus::Message reply = bus.Call(read, "ss", "org.freedesktop.appearance", "color-scheme");
    uint32_t scheme;
    // The reply contains a variant within a variant.
    if (!reply || sd_bus_message_read(reply.get(), "v", "v", "u", &scheme) <= 0)
        return std::nullopt;
    // Any other value counts as an answer too and gives false, not nothing.
    return scheme == dark;
}
