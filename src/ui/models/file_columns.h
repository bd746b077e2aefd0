#pragma once

#include <QStringList>

#include <span>

// A column that tables of files can show.
struct FileColumn {
    enum Group { Main, Tags, ExtendedProperties };   // of the header's menu
    enum Kind { Text, Number, Date };                // numbers align right

    const char *name;   // its identifier and its title
    Group group;
    Kind kind = Text;
    int defaultWidth = kind == Number ? 90 : 140;   // before scaling
};

std::span<const FileColumn> fileColumns(bool haveFolder);   // "Name" is first, "Folder" last
QStringList defaultFileColumns(bool haveFolder);
