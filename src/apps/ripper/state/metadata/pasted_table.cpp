#include "apps/ripper/state/metadata/pasted_table.h"

#include <QRegularExpression>
#include <QSet>

#include <algorithm>

namespace
{

const QRegularExpression Letter("\\p{L}(?!\\d)");   // not that of "A1"

QString cellOf(const QString &row, qsizetype column)
{
    return row.section('\t', column, column).trimmed();
}

// Returns the number of a track, which may follow that of its disc, or 0 if the cell holds anything else.
int numberInCell(const QString &cell)
{
    static const QRegularExpression number("^(?:(?:CD)?[1-9]-)?(\\d{1,3})[.):]?$");
    return number.match(cell).captured(1).toInt();
}

// Returns the column before the titles that numbers the tracks, or -1. Others can hold the number of the
// disc, the age of a pupil or the last place in a chart, which hardly ascend.
qsizetype findNumberColumn(const QStringList &rows, qsizetype titleColumn)
{
    qsizetype best = -1, most = 0;
    for (qsizetype column = 0; column < titleColumn; ++column) {
        qsizetype count = 0, ascending = 0;
        for (int last = 0; const QString &row : rows) {
            if (const int number = numberInCell(cellOf(row, column)); number > 0) {
                ascending += count == 0 || number == last + 1 || (number == 1 && last > 1);
                ++count;
                last = number;
            }
        }
        if (3 * ascending > 2 * count && ascending > most) {
            best = column;
            most = ascending;
        }
    }
    return best;
}

// Returns the columns that hold texts. That of an artist or an album has the same one everywhere, and doesn't
// count.
QList<qsizetype> findTextColumns(const QStringList &rows)
{
    QList<qsizetype> columns;
    qsizetype count = 0;
    for (const QString &row : rows)
        count = std::max(count, row.count('\t') + 1);
    for (qsizetype column = 0; column < count; ++column) {
        QSet<QString> texts;
        for (const QString &row : rows)
            if (const QString text = cellOf(row, column); text.contains(Letter))
                texts.insert(text);
        if (2 * texts.size() > rows.size())
            columns << column;
    }
    return columns;
}

QRegularExpression headingOf(const char *names)
{
    return QRegularExpression(QString("^(?:%1)(?:s|en|/?in|\\((?:s|en|in)\\))?$").arg(names),
                              QRegularExpression::CaseInsensitiveOption);
}

const QRegularExpression TitleHeading = headingOf(
    "(?:track |song )?title|(?:track|song) name|song|(?:song|lied|track|musik)?titel|titre|t[íi]tulo|"
    "titolo|canci[óo]n|can[çc][ãa]o|brano|morceau|tema");

// The columns that the heading of a table names, or -1.
struct Headings {
    qsizetype titles = -1, artists = -1, composers = -1;
};

Headings findHeadings(const QStringList &rows)
{
    static const QRegularExpression digit("\\d"),
        works = headingOf("piece|work|st[üu]ck|werk|lied|chanson"), names = headingOf("name"),
        movements = headingOf("satz|movement|mouvement"),
        artists = headingOf("(?:artist|performer)(?: name(?:\\(s\\))?)?|interpret|k[üu]nstler|soloist|solist|"
                            "student|pupil|sch[üu]ler|artiste|artiest|artista|int[eé]rpr[eè]te|[eé]l[eè]ve"),
        groups = headingOf("band|singer|s[äa]nger|gruppe|groupe|gruppo|grupo|chanteur|cantante"),
        composers = headingOf("composer|komponist|compositeur|compositore?");
    if (rows.size() < 2 || rows[0].contains(digit))
        return {};
    QStringList cells = rows[0].split('\t');
    // The first heading can span the numbers, too.
    if ((cells[0].contains(TitleHeading) || cells[0].contains(artists) || cells[0].contains(groups)) &&
        rows[1].count('\t') > rows[0].count('\t') && !cellOf(rows[1], 0).contains(Letter))
        cells.prepend("");
    Headings found{cells.indexOf(TitleHeading), cells.indexOf(artists), cells.indexOf(composers)};
    // "Song" can be the number before "Title".
    for (qsizetype column = found.titles; column >= 0; column = cells.indexOf(TitleHeading, column + 1))
        if (cellOf(rows[1], column).contains(Letter)) {
            found.titles = column;
            break;
        }
    if (const qsizetype group = cells.indexOf(groups);
        found.artists < 0 && group >= 0 && cellOf(rows[1], group).contains(Letter))
        found.artists = group;
    const auto useIfText = [&](qsizetype column) {
        // Players export empty columns, too, and "Track" can be the number.
        if (found.titles < 0 && cellOf(rows[1], column).contains(Letter))
            found.titles = column;
    };
    if (cells.indexOf(movements) < 0)
        useIfText(cells.indexOf(works));
    useIfText(cells.indexOf(QRegularExpression("^Tracks?$")));
    // "Name" can be that of the song or of the player.
    if (found.titles < 0)
        found.titles = cells.indexOf(names);
    else if (found.artists < 0)
        found.artists = cells.indexOf(names);
    return found;
}

}   // namespace

bool isTitleHeading(const QString &text)
{
    return text.contains(TitleHeading);
}

bool isLengthOrTotal(const QString &text)
{
    static const QRegularExpression total("^(?:\\D*[:\\t]\\s*)?[(\\[]?\\d{1,3}(?::\\d\\d){1,2}[)\\]]?$");
    return text.contains(total);
}

void removeFurtherColumns(QStringList &lines)
{
    const QStringList rows = lines.filter("\t");
    if (2 * rows.size() <= lines.size())
        return;
    const qsizetype heading = findHeadings(rows).titles;
    QList<qsizetype> columns = findTextColumns(rows);
    if (heading >= 0 && cellOf(rows[1], heading).contains(Letter))
        columns = {heading};   // titles such as "Allegro" can repeat
    const auto isTitle = [&](qsizetype column) {
        static const QRegularExpression quoted("^[\"“”„«»「].*[\"“”«»」]");
        const auto isQuoted = [&](const QString &row) { return cellOf(row, column).contains(quoted); };
        return heading >= 0 ? column >= heading : 2 * std::ranges::count_if(rows, isQuoted) > rows.size();
    };
    if (const auto title = std::ranges::find_if(columns, isTitle); title != columns.end())
        columns = {*title};
    if (columns.isEmpty())
        return;
    const qsizetype numberColumn = findNumberColumn(rows, columns[0]);
    if (heading >= 0)
        lines.remove(0, lines.indexOf(rows[0]) + 1);
    for (QString &line : lines) {
        static const QRegularExpression artistEnd("(?<=\\S)[-–—]$");
        QStringList texts;
        for (const qsizetype column : columns)
            if (QString text = cellOf(line, column); !text.isEmpty())
                texts << text.replace(artistEnd, " –");
        if (texts.isEmpty())
            continue;
        const QString number = numberColumn < 0 ? QString() : cellOf(line, numberColumn);
        line = (numberInCell(number) > 0 ? number : QString()) + '\t' + texts.join(' ');
    }
}

QList<QList<PastedTitle>> readTable(const QStringList &lines)
{
    const QStringList rows = lines.filter("\t");
    const Headings headings = findHeadings(rows);
    if (headings.titles < 0 || std::max(headings.artists, headings.composers) < 0)
        return {};
    const auto nameIn = [](const QString &row, qsizetype column) {
        static const QRegularExpression sign("\\w", QRegularExpression::UseUnicodePropertiesOption);
        if (column < 0)
            return QString();
        const QString name = cellOf(row, column);
        // Some tables have a dash there, or no cell before the length.
        return name.contains(sign) && !isLengthOrTotal(name) ? name : QString("");
    };
    const qsizetype numberColumn = findNumberColumn(rows, headings.titles);
    const auto numberOf = [&](const QString &row) {
        return numberColumn < 0 ? 0 : numberInCell(cellOf(row, numberColumn));
    };
    QStringList titled;
    for (const QString &row : rows)
        if (const QString title = nameIn(row, headings.titles);
            !title.isEmpty() && title != cellOf(rows[0], headings.titles))
            titled << row;
    // Without a number, a row can be the heading of a work.
    const bool areNumbered = 2 * std::ranges::count_if(titled, numberOf) > titled.size();
    QList<QList<PastedTitle>> discs = {{}};
    int last = 0;
    for (const QString &row : titled) {
        const int number = numberOf(row);
        if (areNumbered && number == 0)
            continue;
        if (number > 0 && number <= last)
            discs << QList<PastedTitle>();
        last = number;
        discs.last() << PastedTitle{nameIn(row, headings.titles), nameIn(row, headings.artists),
                                    nameIn(row, headings.composers)};
    }
    return discs;
}
