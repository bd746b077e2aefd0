#pragma once

#include "platform/power.h"

#include <QString>

#include <optional>

// What both applications can do after their work has finished. "Do Nothing" has no action.
struct PowerChoice {
    const char *title;   // "&" marks the mnemonic
    std::optional<PowerAction> action;

    QString plainTitle() const { return QString(title).remove('&'); }
};

inline constexpr PowerChoice PowerChoices[] = {
    {"Do &Nothing", std::nullopt},     {"Shut &Down", PowerAction::ShutDown}, {"&Sleep", PowerAction::Sleep},
    {"&Log Out", PowerAction::LogOut}, {"&Restart", PowerAction::Restart},
};
