#pragma once

#include "ui/models/item_roles.h"

#include <QIcon>

// An icon of the Bootstrap Icons set, in the palette's colour for the tone. Each library lists the icons that
// it uses under ICONS in its CMakeLists.txt.
QIcon icon(const QString &name, Tone tone = Tone::Normal);
QIcon icon(const QString &name, const QColor &color);

// Logos: a rounded square of any size with a white glyph, or a white short name (its first letter when
// small).
QIcon glyphLogo(const QString &iconName, const QColor &background);
QIcon textLogo(const QString &shortName, const QColor &background);

enum class Logo { BatchConverter, MusicConverter, Ripper, Help };
QIcon logo(Logo which);

// Every status has its own shape, so that users who can't tell the colours apart recognise it too.
enum class Status { Accurate, Secure, Warning, Error, Insecure, Unknown, Queued };
QIcon statusIcon(Status status);
