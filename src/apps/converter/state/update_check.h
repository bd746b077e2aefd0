#pragma once

#include "core/text/text.h"

#include <QObject>

#include <functional>

// Calls back with the latest released version if it differs from this one, unless the user has disabled
// update checks or the receiver no longer exists. The version is requested again after a day.
void checkForUpdate(QObject *receiver, std::function<void(const XStr &version)> available);

// Brings version texts into one form: "Release 1.2", "r1-02" and "1.02" become equal.
XStr NormaliseVersionString(XStr version);
