/*
 * Turns commands into a text of limited size, one line per command, and has the user confirm it
 * before `accepted` runs.
 */
#include "ui/pages/command_question.h"

#include "ui/models/text.h"
#include "ui/toolkit/list_sheet.h"

#include <algorithm>

// Blanks and line breaks could move a part of the command out of sight.
static QString shownCommand(const XStr &command)
{
    constexpr qsizetype maxLength = 5000;
    const QString text = toQ(command).simplified();
    // The cut is made visible: a command of 5003 characters ends with "... (3 more letters)".
    return text.size() <= maxLength
               ? text
               : text.left(maxLength) + QString("... (%1 more letters)").arg(text.size() - maxLength);
}

void askAboutCommands(QWidget *parent, const QString &question, const XStrList &commands,
                      const QString &acceptText, std::function<void()> accepted)
{
    if (commands.IsEmpty())
        return accepted();
    constexpr size_t maxLines = 1000;
    QStringList lines;
    for (size_t i = 0; i < std::min(commands.Count(), maxLines); ++i)
        lines.append(shownCommand(commands[i]));
    // With 1002 commands, the last line is "... and 2 more", so the user knows that the list is
    // incomplete.
    if (commands.Count() > maxLines)
        lines.append(QString("... and %1 more").arg(commands.Count() - maxLines));
    askAboutList(parent, question, lines.join('\n'), acceptText, std::move(accepted));
}
