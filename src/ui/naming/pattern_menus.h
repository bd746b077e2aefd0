#pragma once

#include <QList>
#include <QString>

// The items in the menus of the naming dialog. Without allowSameFolder, items that need the path of a source
// are left out.
struct PatternSnippet {
    QString title;
    QString text;
};

QList<PatternSnippet> tagSnippets();
QList<PatternSnippet> propertySnippets(bool allowSameFolder);
QList<PatternSnippet> functionSnippets(bool allowSameFolder);
QList<PatternSnippet> presetPatterns(bool allowSameFolder);
