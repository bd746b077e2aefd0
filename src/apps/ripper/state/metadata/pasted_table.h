#pragma once

#include "apps/ripper/state/metadata/pasted_titles.h"

// The columns of a track list that was copied from a table, with tabs between them. The heading tells what
// they hold.

// Keeps only the numbers and titles. Several columns with texts are joined, unless the heading or quotation
// marks tell which one holds the titles.
void removeFurtherColumns(QStringList &lines);

// Reads the titles of a table whose heading also names columns for the artists or composers, by discs. The
// numbers begin again on each of them.
QList<QList<PastedTitle>> readTable(const QStringList &lines);

bool isTitleHeading(const QString &text);
bool isLengthOrTotal(const QString &text);   // such as "3:20" or "Total length: 42:10"
