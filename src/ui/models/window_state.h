#pragma once

#include <QVariant>

// Remembers window sizes, columns and last choices between starts, separately from the settings. Store paths
// as bytes.
QVariant loadWindowState(const QString &key, const QVariant &otherwise = {});
void saveWindowState(const QString &key, const QVariant &value);   // an invalid value removes it
