#pragma once

#include "apps/converter/state/conversion/setup.h"
#include "ui/toolkit/panel.h"

// The steps between choosing the sources and starting a conversion.
namespace QXConvertContext
{

// Lets the user choose files, and then shows the pre-convert dialog in the launcher's window if there is one,
// otherwise in a new window.
void startOpenFileDialog(ZKTPanelHostBase *parent);
// Shows the pre-convert dialog. Its Cancel button returns to the invoker or, if there is none, closes the
// window. In a window of the batch converter, the converter settings of its profile are used.
// If a run is repeated for some of its sources, pass all of them, so that albums and playlists are complete.
// The result of the conversion also tells of files that were left out.
void preConvertFrom(std::vector<QXConvertSource> sources, ZKTPanelHostBase *host, PanelPtr invoker,
                    std::vector<QXFinishedSource> repeatedRun = {}, OtherFiles otherFiles = {},
                    const XStr &batchProfile = {});
// Does the same for files of a run that were not converted, from its log.
void convertAgain(std::vector<QXConvertSource> failed, const PanelPtr &log, std::vector<QXFinishedSource> run,
                  const XStr &batchProfile);
// Determines the names of the output files and asks the user about files that exist already. Then it starts
// the conversion, or returns to the dialog if the user declines.
void preConvertDone(ConversionSetup &setup, const PanelPtr &dialog);

}   // namespace QXConvertContext
