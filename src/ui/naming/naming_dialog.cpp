/*
 * Lets the user edit a naming pattern, and optionally a base folder, while an example path follows
 * each change. The constructor builds the groups first, because they create the widgets that the
 * connections and refresh methods use. A change of the pattern updates the example at once, the
 * hint about mistakes after a pause, and the base folder as long as it is only implied by the
 * pattern. Whether it is implied is decided in setBaseLocation from the current pattern, so the
 * pattern has to be set before the folder.
 */
#include "ui/naming/naming_dialog.h"

#include "core/application.h"
#include "core/files/paths.h"
#include "naming/file_naming.h"
#include "naming/replacement.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/naming/pattern_controls.h"
#include "ui/naming/pattern_menus.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/layouts.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QMenu>
#include <QTimer>

namespace
{

enum class InsertMode { AfterSelection, ReplaceAll };

void type(PatternEdit *field, const QString &text, InsertMode mode)
{
    QTextCursor cursor = field->textCursor();
    // Inserting at a cursor with a selection would replace the selected text. Moving to the end of
    // the selection drops it first, so a tag chosen while "[artist]" is selected lands behind it.
    // Replacing everything through the cursor, unlike setPlainText, can be undone.
    if (mode == InsertMode::ReplaceAll)
        cursor.select(QTextCursor::Document);
    else
        cursor.setPosition(cursor.selectionEnd());
    cursor.insertText(text);
    field->setTextCursor(cursor);
    field->setFocus();
}

QPushButton *snippetButton(const char *name, const QString &text, const QList<PatternSnippet> &snippets,
                           PatternEdit *field, InsertMode mode = InsertMode::AfterSelection)
{
    QPushButton *button = pushButton(name, text);
    auto *menu = new QMenu(button);
    // The lambda holds its own copy of the snippet, so the list may be gone when the menu is used.
    for (const PatternSnippet &snippet : snippets)
        menu->addAction(snippet.title, field, [=] { type(field, snippet.text, mode); });
    button->setMenu(menu);
    // Push buttons in a QDialog are auto-default, so Return could open this menu instead of
    // accepting the dialog.
    button->setAutoDefault(false);
    return button;
}

}   // namespace

ZKTDynamicNamingDialogV2::ZKTDynamicNamingDialogV2(ZKTDynamicNamingDialogV2_Context context,
                                                   bool folderPicker)
    : Sheet("Dynamic Naming"), context_(std::move(context))
{
    // Only this call creates baseLocation_. Without the picker it stays null, which is why the
    // other methods test it.
    if (folderPicker)
        body()->addWidget(makeFolderGroup());
    body()->addWidget(makePatternGroup(), 1);
    body()->addWidget(makeExampleGroup());
    footer()->addLeading(helpButton("naming"));
    addCancelButton();
    addAcceptButton();
    setPreferredSize(680);

    connect(pattern_, &QPlainTextEdit::textChanged, this, &ZKTDynamicNamingDialogV2::refreshExample);
    auto *const pause = new QTimer(this);   // while a variable is typed, it lacks its bracket
    pause->setSingleShot(true);
    pause->setInterval(700);
    // Each change restarts the timer, so the hint is computed once, 700 ms after the last change.
    connect(pattern_, &QPlainTextEdit::textChanged, pause, qOverload<>(&QTimer::start));
    connect(pause, &QTimer::timeout, this, &ZKTDynamicNamingDialogV2::refreshHint);
    // Slots run in the order of connection, so the example is first refreshed with the old folder.
    // If this slot then changes the folder, the connection below refreshes it again.
    connect(pattern_, &QPlainTextEdit::textChanged, this, &ZKTDynamicNamingDialogV2::updateBaseLocation);
    if (baseLocation_)
        connect(baseLocation_, &QLineEdit::textChanged, this, &ZKTDynamicNamingDialogV2::refreshExample);
    pattern_->setFocus();
    // Also needed without a source: it disables the switch for it and fills in the first example.
    enableExampleSource();
    if (!context_.exampleInfo && !context_.exampleURL.IsEmpty())
        loadExampleSource();
}

QWidget *ZKTDynamicNamingDialogV2::makeFolderGroup()
{
    auto *group = new Group("Base Folder");
    baseLocation_ = new QLineEdit;
    baseLocation_->setObjectName("baseLocation");
    baseLocation_->setAccessibleName("Base folder");
    QPushButton *choose = pushButton("chooseFolder", "C&hoose...");
    QPushButton *root = pushButton("rootFolder", "&Root Folder");
    root->setToolTip("For patterns that give the whole path, such as [origpath]/[origfilename]");
    connect(root, &QPushButton::clicked, this, [this] {
        // setBaseLocation may mark "/" as implied by the pattern. The flag is cleared afterwards,
        // because a folder chosen with the button must survive later edits of the pattern.
        setBaseLocation(L"/");
        isBaseImplied_ = false;
    });
    // textEdited is emitted for typing but not for setText, so the changes made by
    // updateBaseLocation don't count as the user's choice.
    connect(baseLocation_, &QLineEdit::textEdited, this, [this] {
        isBaseImplied_ = false;
        isBasePicked_ = true;
    });
    connect(choose, &QPushButton::clicked, this, [this] {
        chooseOutputFolder(this, {"Base Folder", baseLocation()}, [this](const XStr &folder) {
            if (folder.IsEmpty())
                return;
            setBaseLocation(folder);
            isBaseImplied_ = false;
            isBasePicked_ = true;
        });
    });

    QHBoxLayout *row = rowLayout();
    row->addWidget(baseLocation_, 1);
    row->addWidget(choose);
    row->addWidget(root);
    group->body()->addLayout(row);
    return group;
}

QWidget *ZKTDynamicNamingDialogV2::makePatternGroup()
{
    auto *group = new Group("Naming Pattern");
    group->setDetail("A \"/\" starts a folder");
    pattern_ = new PatternEdit("pattern", 4);
    pattern_->setAccessibleName("Naming pattern");
    group->body()->addWidget(pattern_, 1);
    hint_ = noteLabel();
    hint_->setObjectName("hint");
    hint_->hide();
    group->body()->addWidget(hint_);

    const bool hasPath = context_.allowSameFolder;
    QHBoxLayout *row = rowLayout();
    row->addWidget(snippetButton("addTag", "&Tag", tagSnippets(), pattern_));
    row->addWidget(snippetButton("addProperty", "&Property", propertySnippets(hasPath), pattern_));
    row->addWidget(snippetButton("addFunction", "&Function", functionSnippets(hasPath), pattern_));
    row->addStretch();
    row->addWidget(
        snippetButton("presets", "Pr&esets", presetPatterns(hasPath), pattern_, InsertMode::ReplaceAll));
    group->body()->addLayout(row);
    return group;
}

QWidget *ZKTDynamicNamingDialogV2::makeExampleGroup()
{
    auto *group = new Group("Example");
    example_ = headingLabel();
    example_->setObjectName("example");
    // In a long path the middle is cut, so that its start and the file name stay visible.
    example_->setElideMode(Qt::ElideMiddle);
    group->body()->addWidget(example_);

    QHBoxLayout *row = rowLayout(nullptr, 0, 16);
    const auto addSwitch = [&](const char *name, const QString &text) {
        QCheckBox *box = checkBox(name, text);
        // clicked is not emitted by setChecked, so code that sets a box has to call refreshExample
        // itself, as enableExampleSource does.
        connect(box, &QCheckBox::clicked, this, &ZKTDynamicNamingDialogV2::refreshExample);
        row->addWidget(box);
        return box;
    };
    useSource_ = addSwitch("useSource", "&Use current track");
    compilation_ = addSwitch("compilation", "Compi&lation");
    multiDisc_ = addSwitch("multiDisc", "&Multi-disc");
    row->addStretch();
    group->body()->addLayout(row);
    return group;
}

void ZKTDynamicNamingDialogV2::loadExampleSource()
{
    runInBackground(this, [this, path = context_.exampleURL] {
        return [this, info = QXMediaFileInfo::readLiteInfoFromFile(path)] {
            // A file with neither channels nor tags gives no useful example. Its result is
            // dropped, and the switch stays disabled.
            if (info.AudioInfo.WFXEx.nChannels > 0 || !info.IDTags.Tags.empty()) {
                context_.exampleInfo = info;
                enableExampleSource();
            }
        };
    });
}

void ZKTDynamicNamingDialogV2::enableExampleSource()
{
    // The box can be checked only while exampleInfo has a value. refreshExample relies on this
    // when it dereferences the optional.
    useSource_->setEnabled(context_.exampleInfo.has_value());
    useSource_->setChecked(context_.exampleInfo.has_value());
    refreshExample();
}

void ZKTDynamicNamingDialogV2::refreshExample()
{
    const bool usesSource = useSource_->isChecked();
    compilation_->setEnabled(!usesSource);
    multiDisc_->setEnabled(!usesSource);
    const QXMediaFileInfo info =
        usesSource ? *context_.exampleInfo
                   : ZKTFileNaming::exampleMediaInfo(compilation_->isChecked(), multiDisc_->isChecked());
    ZKTFileNaming naming = ZKTFileNaming::exampleNamingGen(
        curPattern(), usesSource ? ZKTFileNaming::ExampleOf::Source : ZKTFileNaming::ExampleOf::MediaInfo);
    naming.characterReplacement = FileNameReplacement();
    naming.encoderName = context_.encoder;
    naming.encoderExtra = context_.encoderSettings;
    naming.encoderExtension = context_.encoderExtension;
    naming.dspEffectsString = context_.dspEffectsString;
    // If the pattern yields no path, the example is empty.
    XStr path = naming.subPathForSource(context_.exampleURL, &info).value_or(XStr());
    // A base folder "/Out" and the path "/Albums/x.flac" are shown as "/Out/Albums/x.flac". Paths
    // without a leading slash are shown without the base folder.
    if (path.StartsWith(L"/"))   // the source's folders are repeated in the base folder
        path = RemoveTrailingSlashes(baseLocation()) + path;
    example_->setText(toQ(path));
}

void ZKTDynamicNamingDialogV2::refreshHint()
{
    hint_->setText(describePatternMistake(curPattern(), "names"));
    hint_->setVisible(!hint_->text().isEmpty());
}

void ZKTDynamicNamingDialogV2::setCurPattern(const XStr &pattern)
{
    pattern_->setPlainText(toQ(pattern));
    // setPlainText leaves the cursor at the start. At the end, the next snippet is appended to the
    // pattern.
    pattern_->moveCursor(QTextCursor::End);
}

XStr ZKTDynamicNamingDialogV2::curPattern() const
{
    return toX(pattern_->pattern());
}

void ZKTDynamicNamingDialogV2::setBaseLocation(const XStr &folder)
{
    if (!baseLocation_)
        return;
    baseLocation_->setText(toQ(folder));
    // Only "/" together with a pattern that starts with "[origpath]" counts as implied. Any other
    // folder is kept when the pattern changes.
    isBaseImplied_ = folder == L"/" && curPattern().StartsWith(L"[origpath]");
}

// Changes the base folder with the pattern. "Existing Source Folder(s)" has the base folder "/", but users
// who replace its pattern with "[artist]/[title]" don't want to write into the root of the file system.
void ZKTDynamicNamingDialogV2::updateBaseLocation()
{
    if (!isBaseImplied_)
        return;
    // With the folder implied, "[artist]/[title]" switches it to the music folder, and returning
    // to "[origpath]/[origfilename]" restores "/", because the flag stays set.
    const XStr pattern = curPattern();
    const bool isAbsolute =
        pattern.StartsWith(L"/") || pattern.StartsWith(L"[origpath]") || pattern.StartsWith(L"[origdrive]");
    baseLocation_->setText(isAbsolute ? "/" : toQ(GetKnownFolder(KnownFolder::Music)));
}

XStr ZKTDynamicNamingDialogV2::baseLocation() const
{
    // Without the folder picker the result is an empty string, not a default folder.
    return baseLocation_ ? ResolveTypedFolder(toX(baseLocation_->text())) : XStr();
}
