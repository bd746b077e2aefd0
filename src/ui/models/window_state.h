#pragma once

#include <QVariant>

// Remembers window sizes, columns and last choices between starts, separately from the settings. Store paths
// as bytes.
QVariant windowState(const QString &key, const QVariant &otherwise = {});
void setWindowState(const QString &key, const QVariant &value);   // an invalid value removes it
