#pragma once

#include <QStringList>

// The names of tag fields that lists offer to the user, in alphabetical order; the last one stands for all
// pictures.
QStringList ZKTTagNameList();
