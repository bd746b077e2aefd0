#pragma once

#include <QList>
#include <QString>

// The items in the menus of the naming dialog. Without hasSourcePath, items that need the path of a source
// are left out.
struct PatternSnippet {
    QString title;
    QString text;
};

QList<PatternSnippet> tagSnippets();
QList<PatternSnippet> propertySnippets(bool hasSourcePath);
QList<PatternSnippet> functionSnippets(bool hasSourcePath);
QList<PatternSnippet> presetPatterns(bool hasSourcePath);
