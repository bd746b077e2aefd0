#pragma once

#include "apps/ripper/state/profile.h"
#include "ui/toolkit/options_window.h"

// The settings of a profile that decide which metadata is fetched, how it is cleaned up, and what is written.
class CDRipperOptionsMeta : public OptionsWindow
{
    Q_OBJECT

public:
    explicit CDRipperOptionsMeta(const CDRipperProfile &profile);
};
