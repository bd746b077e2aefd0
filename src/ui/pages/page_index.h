#pragma once

#include "ui/pages/page_context.h"
#include "ui/pages/settings_page.h"

#include <memory>

struct QXDSPDesc;

// These functions return null if there is no page. Names must match exactly. Call setOptions before the page
// is shown.

struct ZKTEncoderPageIndex {
    static std::unique_ptr<SettingsPage> createFor(const XStr &encoder, const PageContext &context = {});
};

struct ZKTDSPPageIndex {
    static std::unique_ptr<SettingsPage> createFor(const XStr &effect, const PageContext &context = {});
    static std::unique_ptr<SettingsPage> createForObj(const QXDSPDesc *effect,
                                                      const PageContext &context = {});
};
