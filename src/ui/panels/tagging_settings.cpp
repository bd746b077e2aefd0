/*
 * Builds an options page with radio buttons for the typing mode and two text editors that hold one
 * list entry per line. The constructor loads both lists and keeps the editors' text as a baseline.
 * Typing, resetting and choosing a mode change just the controls; panelCommit compares them with
 * the stored state and writes what differs. A list that can't be saved keeps its old baseline, so
 * the next commit tries it again.
 */
#include "ui/panels/tagging_settings.h"

#include "core/files/files.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "tags/name_lists.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/text_edit.h"
#include "ui/toolkit/theme.h"

#include <QButtonGroup>
#include <QRadioButton>

namespace
{

enum TypingMode { Off, Suggest, Complete };

TypingMode storedTypingMode()
{
    using namespace QXGlobalOptions;
    // Two flags make three modes. Prediction is tested first, so when it is off the result is Off
    // whatever the auto-complete flag holds.
    return !predictiveTyping() ? Off : predictiveTypingAutoComplete() ? Complete : Suggest;
}

TextEdit *listEditor(const char *name, void (*load)(XStrList &))
{
    XStrList names;
    load(names);
    auto *editor = new TextEdit(toQ(names.Join(L"\n")));
    editor->setObjectName(name);
    editor->setLineWrapMode(QPlainTextEdit::NoWrap);
    editor->setTabChangesFocus(true);
    editor->setFrameShape(QFrame::NoFrame);
    editor->setMinimumHeight(scaled(120));
    editor->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    return editor;
}

QWidget *listGroup(const QString &title, const QString &detail, const char *resetName, TextEdit *editor,
                   XStrList (*builtIn)())
{
    editor->setAccessibleName(title);
    QToolButton *reset = iconButton(resetName, "Reset " + title, "arrow-counterclockwise");
    QObject::connect(reset, &QToolButton::clicked, editor, [editor, builtIn] {
        editor->selectAll();   // replaces the text as an edit, which can be undone
        editor->insertPlainText(toQ(builtIn().Join(L"\n")));
        editor->moveCursor(QTextCursor::Start);
    });
    auto *group = new Group(title, Metrics::gap);
    group->setDetail(detail);
    group->addButton(reset);
    group->body()->addWidget(editor);
    return group;
}

// The message has no parent, since the window is about to close.
void saveList(const TextEdit *editor, QString &stored, bool (*save)(std::wstring_view))
{
    const QString text = editor->text();
    if (text == stored)
        return;
    if (save(toX(text))) {
        stored = text;
        return;
    }
    // The error text is fetched before the message is built and shown, since later calls could
    // replace it.
    const QString reason = toQ(GetLastErrorText());
    tell(nullptr, QString("The list \"%1\" could not be saved.").arg(editor->accessibleName()), reason);
}

}   // namespace

// The initializers rely on the order of the members in the class: both editors are created before
// their text is read. The baseline comes from the editor and not from the loaded list, so a change
// that the editor makes to line breaks doesn't count as an edit by the user.
ZKTConfigPanelTagging::ZKTConfigPanelTagging()
    : typingMode_(new QButtonGroup(this)), fields_(listEditor("fields", LoadDefaultTagEditFields)),
      genres_(listEditor("genres", LoadGenreList)), storedFields_(fields_->text()),
      storedGenres_(genres_->text())
{
    QVBoxLayout *layout = columnLayout(this, 0, Metrics::groupGap);
    layout->addWidget(makeTypingGroup());
    QHBoxLayout *lists = rowLayout(nullptr, 0, Metrics::groupGap);
    layout->addLayout(lists, 1);
    lists->addWidget(
        listGroup("Tag Fields", "of the tag editor", "resetFields", fields_, DefaultTagEditFields), 1);
    lists->addWidget(listGroup("Genres", "one per line", "resetGenres", genres_, DefaultGenreList), 1);
}

QWidget *ZKTConfigPanelTagging::makeTypingGroup()
{
    constexpr struct {
        TypingMode mode;
        const char *name, *text;
    } choices[] = {{Off, "typingOff", "&Off"},
                   {Suggest, "typingSuggests", "&Suggest matches while typing"},
                   {Complete, "typingCompletes", "Suggest matches and &auto-complete"}};
    auto *group = new Group("Predictive Typing");
    group->setDetail("converter's tag editor");   // the page is also in the ripper's options
    for (const auto &choice : choices) {
        auto *button = new QRadioButton(choice.text);
        button->setObjectName(choice.name);
        typingMode_->addButton(button, choice.mode);
        group->body()->addWidget(button);
    }
    // The button ids are TypingMode values and one button is checked from the start, so
    // checkedId() can be compared with a mode directly.
    typingMode_->button(storedTypingMode())->setChecked(true);
    return group;
}

void ZKTConfigPanelTagging::panelCommit()
{
    if (const int mode = typingMode_->checkedId(); mode != storedTypingMode()) {
        // Both flags are stored negated: Off writes 1 and 1, Suggest 0 and 1, Complete 0 and 0.
        XRegistry::SetDWORD(mode == Off, L"Tag-NoPredictive");
        XRegistry::SetDWORD(mode != Complete, L"Tag-NoPredictiveAutoComplete");
    }
    saveList(genres_, storedGenres_, SaveGenreList);
    saveList(fields_, storedFields_, SaveDefaultTagEditFields);
}
