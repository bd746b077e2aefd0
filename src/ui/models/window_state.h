#pragma once

#include <QVariant>

// Load and save window sizes, columns and last choices, which are stored separately from the settings. Store
// paths as bytes.
QVariant loadWindowState(const QString &key, const QVariant &defaultValue = {});
void saveWindowState(const QString &key, const QVariant &value);   // an invalid value removes it
