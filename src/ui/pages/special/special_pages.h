/*
 * Declares factory functions for these pages, so that callers need only the SettingsPage interface
 * and not the classes behind it.
 */
#pragma once

#include "ui/pages/page_context.h"
#include "ui/pages/settings_page.h"
#include "ui/pages/tables/field.h"

#include <memory>

// Pages with special widgets. Each has its own file.
std::unique_ptr<SettingsPage> makeChannelMapperPage(PageTable table, PageContext context);
std::unique_ptr<SettingsPage> makeCueImagePage(PageTable table, PageContext context);
std::unique_ptr<SettingsPage> makeEqualizerPage(PageTable table, PageContext context);
std::unique_ptr<SettingsPage> makeLV2Page(const XStr &path);
std::unique_ptr<SettingsPage> makeMultiEncoderPage(PageContext context);
std::unique_ptr<SettingsPage> makeTagRulesPage(PageTable table, PageContext context);
// Returns null if no effect is found for the path, so check the result.
std::unique_ptr<SettingsPage> makeVSTPage(const XStr &path);
