#pragma once

#include <QStringList>

#include <vector>

struct PastedTitle {
    QString title;    // empty if a numbered list leaves it out
    QString artist;   // null if the list doesn't name any, and empty if only this one is missing
    QString composer = {};
};

struct PastedList {
    QList<PastedTitle> titles;
    qsizetype firstTrack = 0;   // that of the first title, counted from 0: 4 if the list begins with "5."
};

// Finds the titles in a track list that was copied from a web page, a player or an e-mail: without numbers,
// lengths, writers, headings and further columns. If in doubt, a line is kept whole, since the user sees more
// easily what is too much than what is missing.
// trackSeconds: the lengths of the tracks that get the titles; disc: the number of the disc in its set, or 0;
// mayHaveArtists: whether "Ann - Night" can be an artist and a title.
PastedList findPastedTitles(const QString &text, std::vector<int64_t> trackSeconds, int64_t disc,
                            bool mayHaveArtists);
