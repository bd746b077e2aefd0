#pragma once

#include <QVariant>

// Frames, columns and last choices: what is pleasant to find again, and no setting. Store paths as bytes.
QVariant windowState(const QString &key, const QVariant &otherwise = {});
void setWindowState(const QString &key, const QVariant &value);   // an invalid value removes it
