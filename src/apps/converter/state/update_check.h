#pragma once

#include "core/text/text.h"

#include <QObject>

#include <functional>

// Calls back with the newest released version when that is another than this one, unless the user wants no
// checks or the receiver is gone. An answer is good for a day.
void checkForUpdate(QObject *receiver, std::function<void(const XStr &version)> available);

// So that "Release 1.2", "r1-02" and "1.02" are equal.
XStr NormaliseVersionString(XStr version);
