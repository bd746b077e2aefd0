#pragma once

#include <QStringList>

// The names of fields that a list can offer, in alphabetical order; the last stands for all pictures.
QStringList ZKTTagNameList();
