#pragma once

#include "core/text/string_list.h"

#include <QList>
#include <QUrl>

class QMimeData;

// Convert between URLs and the engine's locations. A location is a path, or a URL when it contains "://". The
// bytes of a path are kept, which QUrl's own conversions don't guarantee.
XStr locationFromUrl(const QUrl &url);
QUrl urlFromLocation(const XStr &location);
XStrList locationsFromUrls(const QList<QUrl> &urls);
XStrList locationsFromMimeData(const QMimeData *data);   // from a drop or the clipboard
// Converts an argument of the command line: a URL, or a path that may be relative.
XStr locationFromArgument(const char *argument);
