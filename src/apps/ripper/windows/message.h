#pragma once

#include "metadata/disc_metadata.h"

#include <QString>

#include <functional>

class QWidget;
class ShownDisc;

// Shows a short message in a sheet. If a number of seconds is given, the sheet has no button and closes by
// itself.
void showRipperMessage(QWidget *parent, const QString &message, int autoDismissSeconds = 0);

// Calls the function, but asks before if the disc would lose what the user has edited. The command is
// "Clear", for example. See wouldLoseEdits.
void confirmLossOfEdits(const ShownDisc &disc, QWidget *parent, const QString &command, const QString &detail,
                        std::function<void()> confirmed, const TrackTags &next = {});
// The same for a lookup that the user has requested.
void confirmLookup(const ShownDisc &disc, QWidget *parent, std::function<void()> confirmed);
