#pragma once

#include "engine/effect_chain.h"
#include "ui/pages/page_context.h"

#include <functional>
#include <memory>

class QWidget;
class SettingsPage;

// The page on a card, unless it has cards of its own.
QWidget *framePage(std::unique_ptr<SettingsPage> page);

// Show one settings page as a sheet, which stays open while the page refuses its values.

// Calls back only when the user confirmed.
void editEncoderSettings(const XStr &encoder, const XStr &options, const PageContext &context,
                         QWidget *parent, std::function<void(const XStr &options)> confirmed);
// Calls back with the new options, or with nothing when they were not confirmed. Does neither for an effect
// without a page.
void editEffectSettings(const ChainEffect &effect, const PageContext &context, QWidget *parent,
                        std::function<void(std::optional<XStr> options)> done);
