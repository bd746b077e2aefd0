#pragma once

#include "ui/models/item_roles.h"

#include <QColor>
#include <QFont>
#include <QPalette>

// Sizes, fonts and colours of all windows. Get colours when painting, since the palette can change.

// Scales a length, which was chosen for a font of the usual size, to the size of the current font.
int scaled(int length);

// Values before scaling.
namespace Metrics
{
constexpr int pageMargin = 24;
constexpr int tableMargin = 16;   // in windows with tables
constexpr int gap = 8;            // within a group
constexpr int groupGap = 16;
constexpr int controlHeight = 30;
constexpr int controlRadius = 6;
constexpr int cardRadius = 8;
constexpr int rowHeight = 28;
constexpr int iconSize = 16;
constexpr int iconGap = 6;
}   // namespace Metrics

QFont titleFont();
QFont boldFont();
QFont noteFont();
QFont monospacedFont();

bool isDark(const QPalette &palette);
QColor blendColors(const QColor &top, const QColor &bottom, double topOpacity);
QColor toneColor(Tone tone, const QPalette &palette);
QColor borderColor(const QPalette &palette);
QColor hairlineColor(const QPalette &palette);
QColor selectionColor(const QPalette &palette);
QColor cellBarColor(const QPalette &palette);   // of progress bars in cells

QPalette standardPalette(bool dark);   // for desktops that provide no palette
