#pragma once

#include "apps/converter/state/conversion/setup.h"
#include "ui/toolkit/panel.h"

// The steps by which a window goes from sources to a running conversion.
namespace QXConvertContext
{

// The chosen files are converted in the launcher's window, or else in a new one.
void startOpenFileDialog(ZKTPanelHostBase *parent);
// Shows the pre-convert dialog, whose Cancel leads back to the invoker or, without one, closes the window. In
// a window of the batch converter, the settings are those of its profile.
void preConvertFrom(std::vector<QXConvertSource> sources, ZKTPanelHostBase *host, PanelPtr invoker);
// Names the outputs, asks about those that exist, and starts; or goes back to the dialog.
void preConvertDone(const ConversionSetup &setup, const PanelPtr &dialog);

}   // namespace QXConvertContext
