#pragma once

#include "engine/effect_chain.h"
#include "ui/pages/page_context.h"

#include <functional>
#include <memory>

class QWidget;
class SettingsPage;

// Puts the page on a card, unless it has its own cards.
QWidget *wrapInCard(std::unique_ptr<SettingsPage> page);

// These functions show a settings page as a sheet, which can't be confirmed while its values are not valid.

// Calls `confirmed` only if the user confirmed the sheet.
void editEncoderSettings(const XStr &encoder, const XStr &options, const PageContext &context,
                         QWidget *parent, std::function<void(const XStr &options)> confirmed);
// Calls `done` with the new options, or with nothing if the user cancelled. For an effect without a page, it
// does nothing.
void editEffectSettings(const ChainEffect &effect, const PageContext &context, QWidget *parent,
                        std::function<void(std::optional<XStr> options)> done);
