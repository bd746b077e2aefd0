#pragma once

#include <QList>
#include <QString>

// What the menus of the naming dialog offer. Without allowSameFolder nothing needs the path of a source.
struct PatternSnippet {
    QString title;
    QString text;
};

QList<PatternSnippet> tagSnippets();
QList<PatternSnippet> propertySnippets(bool allowSameFolder);
QList<PatternSnippet> functionSnippets(bool allowSameFolder);
QList<PatternSnippet> presetPatterns(bool allowSameFolder);
