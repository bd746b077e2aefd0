#pragma once

#include "apps/ripper/state/profile.h"
#include "ui/toolkit/options_window.h"

// The options of a profile for metadata: where it comes from, how it is corrected, and which tags are
// written.
class CDRipperOptionsMeta : public OptionsWindow
{
    Q_OBJECT

public:
    explicit CDRipperOptionsMeta(const CDRipperProfile &profile);
};
