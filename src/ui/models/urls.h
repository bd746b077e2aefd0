#pragma once

#include "core/text/string_list.h"

#include <QList>
#include <QUrl>

class QMimeData;

// Between URLs and the engine's locations, which are paths or, with "://", addresses. The bytes of a path
// stay as they are, which QUrl's own conversions don't promise.
XStr locationFromUrl(const QUrl &url);
QUrl urlFromLocation(const XStr &location);
XStrList locationsFromUrls(const QList<QUrl> &urls);
XStrList locationsFromMimeData(const QMimeData *data);   // of a drop or the clipboard
// An argument of the command line: a URL, or a path that may be relative.
XStr locationFromArgument(const char *argument);
