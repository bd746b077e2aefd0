#pragma once

#include "engine/queries/effect_descriptor.h"

#include <functional>

class QMenu;
class QWidget;

// Creates a menu of the effects that can be added to a chain: the built-in ones, then a submenu for each kind
// of plug-in.
QMenu *makeEffectMenu(QWidget *parent, const DSPChain &chain, bool forRipper,
                      const std::function<void(const QXDSPDesc &)> &add);
