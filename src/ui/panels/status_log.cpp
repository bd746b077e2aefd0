/*
 * Sorts what conversion runs report into errors and information, and shows each kind as a tree of
 * files and their messages under its own tab. The context is filled first, by addLogs() and
 * addUnconverted(), and then explainReconvert() can add its advice. The dialog takes the finished
 * context over and shares it, unchanged from then on, with the models of its lists. These make
 * their texts when rows are measured, painted or copied, and a delegate wraps the messages. The
 * footer hands failed sources to the context's function for another run, or leaves the dialog,
 * which also drops the stored log.
 */
#include "ui/panels/status_log.h"

#include "conversion/disconnected_disks.h"
#include "core/files/disc_folders.h"
#include "core/files/paths.h"
#include "effects/level/replay_gain.h"
#include "effects/level/volume_normalize.h"
#include "engine/no_file.h"
#include "engine/queries/report_recorder.h"
#include "naming/friendly_names.h"
#include "tasks/length_split.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/panels/stored_log.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/item_delegate.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QAbstractItemModel>
#include <QClipboard>
#include <QDialogButtonBox>
#include <QGuiApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QPainter>
#include <QStackedWidget>
#include <QTabBar>
#include <QTextLayout>

#include <array>
#include <cmath>
#include <limits>

namespace
{

bool hasOutput(const ZKTStatusLogEntry &entry)
{
    return WritesFile(entry.fnTo);
}

// Contains only the file name, so that it is never truncated; the folder is in the detail text.
QString headerText(const ZKTStatusLogEntry &entry, bool isError)
{
    // For three joined files, the header is the name of the perceived source followed by " and 2
    // more".
    const size_t files = entry.source2.files().Count();   // more than one if they are joined
    if (const XStr source = ShownSource(entry.source2.urlPerceived()); !source.IsEmpty())
        return toQ(GetFileName(source)) + (files > 1 ? QString(" and %1 more").arg(files - 1) : QString());
    return isError ? "Errors of the whole batch" : "Information about the whole batch";
}

QString headerDetail(const ZKTStatusLogEntry &entry)
{
    const XStr source = ShownSource(entry.source2.urlPerceived());
    // Either part can be missing. The comma appears only between two parts, and without both the
    // detail is empty.
    QStringList details;
    if (source.Contains(L"/"))   // a track of a disc has no folder
        details << "in " + toQ(HomeRelativeDisplayPath(RemoveTrailingSlashes(GetParentFolder(source))));
    if (!entry.encoderName.IsEmpty())
        details << "to " + toQ(entry.encoderName);
    return details.join(", ");
}

// copyLines() asks for this role, so the copied text can differ from the text on the screen.
constexpr int CopiedTextRole = Qt::UserRole;

// Unlike the list, the copied text also names the kind of the messages and the output.
QString copiedHeader(const ZKTStatusLogEntry &entry, bool isError)
{
    // Messages about a whole batch have no source, and some entries name no encoder. The longer
    // sentence would have gaps then, so the header of the list is copied.
    if (entry.source2.urlPerceived().IsEmpty() || entry.encoderName.IsEmpty())
        return headerText(entry, isError);
    const QString text = QString("%1 converting to %2, '%3'")
                             .arg(isError ? "Error" : "Information", toQ(entry.encoderName),
                                  toQ(entry.source2.perceivedFilename()));
    return hasOutput(entry) ? text + " to '" + toQ(entry.fnTo) + '\'' : text;
}

// Shows the messages below the file that they are about. Their texts are made when they are painted, since
// there can be one for each song of a music collection.
class LogModel : public QAbstractItemModel
{
public:
    // Shares ownership of the context, so the entries outlive their use here. The model announces
    // no changes of its rows, hence the entries must stay as they are once a view shows them.
    LogModel(std::shared_ptr<const ZKTStatusLogContext> log, bool errors, QObject *parent)
        : QAbstractItemModel(parent), log_(std::move(log)), isError_(errors)
    {
    }

    int columnCount(const QModelIndex & = {}) const override { return 1; }
    int rowCount(const QModelIndex &parent = {}) const override
    {
        if (!parent.isValid())
            return static_cast<int>(entries().size());
        // Messages have no children. The test also keeps the row of a message from being used as
        // the row of a file.
        return isMessage(parent) ? 0 : static_cast<int>(entries()[size_t(parent.row())].entries.Count());
    }
    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override
    {
        // The internal id of a message is the row of its file. Message 2 of file 5 becomes
        // createIndex(2, 0, 5), and parent() turns the 5 back into the index of that file. A file
        // has isFile as its id instead, so that file 0 and a message of file 0 can be told apart.
        return hasIndex(row, column, parent)
                   ? createIndex(row, column, parent.isValid() ? quintptr(parent.row()) : isFile)
                   : QModelIndex();
    }
    QModelIndex parent(const QModelIndex &index) const override
    {
        return isMessage(index) ? createIndex(int(index.internalId()), 0, isFile) : QModelIndex();
    }
    QVariant data(const QModelIndex &index, int role) const override
    {
        if (!isMessage(index))
            return fileData(entries()[size_t(index.row())], role);
        const XStr &line = entries()[index.internalId()].entries[size_t(index.row())];
        // Three blanks indent a copied message below the header of its file.
        return role == Qt::DisplayRole  ? toQ(WithoutFunctionName(line))
               : role == CopiedTextRole ? "   " + toQ(WithoutFunctionName(line))
                                        : QVariant();
    }

private:
    static constexpr quintptr isFile =
        std::numeric_limits<quintptr>::max();   // others have the row of their file

    static bool isMessage(const QModelIndex &index)
    {
        return index.isValid() && index.internalId() != isFile;
    }
    const std::vector<ZKTStatusLogEntry> &entries() const { return isError_ ? log_->errors : log_->infos; }
    QVariant fileData(const ZKTStatusLogEntry &entry, int role) const
    {
        switch (role) {
        case Qt::DisplayRole:
            return headerText(entry, isError_);
        case DetailRole:
            return headerDetail(entry);
        case Qt::AccessibleTextRole:
            // The detail can be empty, and trimming then removes the blank that was put before it.
            return QString(headerText(entry, isError_) + ' ' + headerDetail(entry)).trimmed();
        case Qt::ToolTipRole:
            return hasOutput(entry) ? toQ(entry.source2.urlPerceived() + L"\nto " + entry.fnTo) : QVariant();
        case CopiedTextRole:
            return copiedHeader(entry, isError_);
        case BoldRole:
            return true;
        case IconNameRole:
            // Incomplete entries are in the list of errors, so this test has to come before
            // isError_. Otherwise a file that was converted from a damaged source would look like
            // one that failed.
            return entry.isIncomplete ? "exclamation-triangle-fill"
                   : isError_         ? "x-octagon-fill"
                                      : "info-circle-fill";
        case IconToneRole:
            return static_cast<int>(entry.isIncomplete ? Tone::Warning : isError_ ? Tone::Bad : Tone::Link);
        default:
            return {};
        }
    }

    const std::shared_ptr<const ZKTStatusLogContext> log_;
    const bool isError_;
};

void copyLines(const QTreeView *list, bool onlySelected)
{
    const QAbstractItemModel *model = list->model();
    // The set sorts the rows as the list shows them, whatever the order in which they were
    // selected, and drops duplicates. If message 1 of file 2 is selected first, then file 2 and
    // then file 0, the result is (0, -1), (2, -1), (2, 1). The -1 puts a file before its messages.
    std::set<std::pair<int, int>> rows;   // the files and their messages; -1: the file itself
    const auto add = [&rows](const QModelIndex &parent, int first, int last) {
        for (int row = first; row <= last; ++row)
            rows.insert(parent.isValid() ? std::pair(parent.row(), row) : std::pair(row, -1));
    };
    if (onlySelected) {
        // A range lies within one parent, so it holds either files or messages of a single file. A
        // message that is selected without its file is copied without the header.
        for (const QItemSelectionRange &range : list->selectionModel()->selection())
            add(range.parent(), range.top(), range.bottom());
    } else {
        // An empty list gives 0 to -1, for which add() does nothing. The same holds for a file
        // without messages below.
        add({}, 0, model->rowCount() - 1);
        for (int file = 0; file < model->rowCount(); ++file)
            add(model->index(file, 0), 0, model->rowCount(model->index(file, 0)) - 1);
    }
    QStringList lines;
    for (const auto &[file, message] : rows) {
        const QModelIndex header = model->index(file, 0);
        lines << (message < 0 ? header : model->index(message, 0, header)).data(CopiedTextRole).toString();
    }
    QGuiApplication::clipboard()->setText(lines.join('\n'));
}

// Wraps the text between words, or inside a word that is too long for a line. Returns the height.
int wrapText(QTextLayout &text, int width)
{
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    text.setTextOption(option);
    qreal height = 0;
    text.beginLayout();
    // Each line is placed below the previous one. The positions stay in the layout for draw(),
    // while sizeHint() needs just the sum of the heights.
    for (QTextLine line = text.createLine(); line.isValid(); line = text.createLine()) {
        line.setLineWidth(width);
        line.setPosition({0, height});
        height += line.height();
    }
    text.endLayout();
    // Rounded up, so that a fraction of a pixel doesn't cut off the last line.
    return static_cast<int>(std::ceil(height));
}

// Wraps messages instead of truncating them, since they contain long paths, and the reason of an error comes
// last.
class MessageDelegate : public ItemDelegate
{
public:
    explicit MessageDelegate(QTreeView *list) : ItemDelegate(list), list_(list) {}

    // Jumping to a distant row needs the heights of all rows before it, so most are found without a layout.
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        // An empty measured_ differs from every font, so this also covers the first call. Later,
        // it notices when the list gets another font, for which the stored widths and row height
        // would be wrong.
        if (measured_ != list_->font())
            measure(option, index.model()->index(0, 0));
        // A message is indented twice, and paint() leaves a gap on both sides. The width has to
        // agree with the one that paint() wraps to, or the text would need more or fewer lines
        // than the row has room for.
        const int width = list_->viewport()->width() - 2 * list_->indentation() - 2 * scaled(Metrics::gap);
        // Headers are not wrapped. An empty text stands in for them, which passes the test below
        // and so gets the ordinary row height.
        const QString message = index.parent().isValid() ? index.data().toString() : QString();
        if (fitsIntoLine(message, width))
            return {0, rowHeight_};
        const int height = ItemDelegate::sizeHint(option, index).height();
        QTextLayout text(message, list_->font());
        // The ordinary row already has room for one line of text, so that line is taken off before
        // the wrapped height is added. With a row of 24 pixels, a font of 16 and three lines of
        // 16, the result is 48 + 24 - 16 = 56. The row doesn't get lower than an ordinary one.
        return {0, std::max(wrapText(text, width) + height - list_->fontMetrics().height(), height)};
    }

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        // The header of a file is painted by the base class, with its icon and detail.
        if (!index.parent().isValid())
            return ItemDelegate::paint(painter, option, index);
        QStyleOptionViewItem cell = option;
        initStyleOption(&cell, index);
        paintBackground(painter, cell);
        painter->setPen(cell.palette.color(QPalette::Text));
        QTextLayout text(index.data().toString(), cell.font);
        const int margin = scaled(Metrics::gap);
        // Has to wrap just as sizeHint() did, with the same function and margins. The text is then
        // centered vertically in the row.
        const int height = wrapText(text, cell.rect.width() - 2 * margin);
        text.draw(painter, cell.rect.topLeft() + QPoint(margin, (cell.rect.height() - height) / 2));
    }

private:
    void measure(const QStyleOptionViewItem &option, const QModelIndex &file) const
    {
        measured_ = list_->font();
        // The height of a file's row serves for headers and for messages of one line, so it is
        // found once per font rather than for each row.
        rowHeight_ = ItemDelegate::sizeHint(option, file).height();
        // The table is indexed by character code and ends at 126, the tilde. Control characters
        // get an entry too, but fitsIntoLine() doesn't use it.
        for (size_t i = 0; i < widths_.size(); ++i)
            widths_[i] = QFontMetricsF(*measured_).horizontalAdvance(QChar(char16_t(i)));
    }

    // Adds up the widths of the characters. Returns false for other alphabets, whose letters may be combined.
    bool fitsIntoLine(const QString &text, int width) const
    {
        qreal sum = 0;
        for (const QChar character : text) {
            // False doesn't mean that the text is too wide, only that adding up can't tell. A tab,
            // a line break or an accented letter ends up here, and sizeHint() then makes a real
            // layout.
            if (character.unicode() < ' ' || character.unicode() >= widths_.size())
                return false;
            sum += widths_[character.unicode()];
        }
        return sum <= width;
    }

    const QTreeView *const list_;
    mutable std::optional<QFont> measured_;
    mutable int rowHeight_ = 0;
    mutable std::array<qreal, 127> widths_ = {};
};

// Copies all selected lines; Qt's item views would copy only the current cell.
class LogList : public ZKTOutlineView
{
    Q_OBJECT

public:
    using ZKTOutlineView::ZKTOutlineView;

    // Selects each file's messages as one range. Qt's version compares every new range with all others.
    void selectAll() override
    {
        const int last = model()->rowCount() - 1;
        // All files have the same parent and form one range. Three expanded files with messages
        // thus make four ranges in all, however many messages there are.
        QItemSelection all(model()->index(0, 0), model()->index(last, 0));
        for (int file = 0; file <= last; ++file) {
            const QModelIndex header = model()->index(file, 0);
            // Messages of a collapsed file are left out, so copying afterwards gives just its
            // header.
            if (const int messages = model()->rowCount(header); messages > 0 && isExpanded(header))
                all.append({model()->index(0, 0, header), model()->index(messages - 1, 0, header)});
        }
        selectionModel()->select(all, QItemSelectionModel::ClearAndSelect);
    }

public Q_SLOTS:
    // Without a selection, the whole list is copied, as by the button above the list.
    void copy() { copyLines(this, selectionModel()->hasSelection()); }   // called by name from the Edit menu

protected:
    void resizeEvent(QResizeEvent *event) override
    {
        ZKTOutlineView::resizeEvent(event);
        // A new height alone leaves the line breaks as they are, so the costly layout is skipped.
        if (event->size().width() != event->oldSize().width())
            scheduleDelayedItemsLayout();   // the height of wrapped text changes
    }

    // Qt would measure all rows between the selected ones and those that show.
    QRegion visualRegionForSelection(const QItemSelection &) const override { return viewport()->rect(); }

    void keyPressEvent(QKeyEvent *event) override
    {
        if (event->matches(QKeySequence::Copy))
            copy();
        else
            ZKTOutlineView::keyPressEvent(event);
    }
};

}   // namespace

// Can be called for several runs, since flags and counters add up over the calls. One log can add
// an entry to both lists, if it has errors or damage as well as information.
void ZKTStatusLogContext::addLogs(const std::vector<ConversionRun::Log> &logs)
{
    const auto isAboutLeftCover = [](const XStr &line) { return line.StartsWith(LeftCoverMessage); };
    for (const ConversionRun::Log &log : logs) {
        hasKeptSources = hasKeptSources || log.IsSourceKept;
        // Adds 1 or 0. A failed output is already listed as an error, so it isn't counted as one
        // that lacks something.
        lossyOutputs += log.HasLostContents && log.Errors.IsEmpty();
        // Counts messages, not logs: three of them in one log add 3. The counters below rise by at
        // most 1 for each log, and only if it has no errors.
        leftCovers += static_cast<size_t>(std::ranges::count_if(log.Infos, isAboutLeftCover));
        const auto says = [&](std::wstring_view message) {
            return log.Errors.IsEmpty() &&
                   std::ranges::any_of(log.Infos, [&](const XStr &line) { return line.StartsWith(message); });
        };
        quietOutputs += says(StaysQuieterMessage);
        distortedOutputs += says(DistortedMessage);
        songsWithoutGain += says(NoGainMessage);
        lostGains += says(LostGainMessage);
        // Errors take precedence over damage, so a log gets a single entry in this list. The last
        // argument marks an entry as incomplete, which keeps it out of the files to convert again.
        if (!log.Errors.IsEmpty())
            errors.push_back({log.Source, log.Destination, log.EncoderName, log.Errors});
        else if (!log.Damage.IsEmpty())
            errors.push_back({log.Source, log.Destination, log.EncoderName, log.Damage, true});
        if (!log.Infos.IsEmpty())
            infos.push_back(
                {log.Source, log.Destination, log.EncoderName, log.Infos, false, log.IsAboutPlan});
    }
    // A note refers the user to these entries, which hundreds of others about songs could hide.
    std::ranges::stable_partition(infos, [&](const ZKTStatusLogEntry &info) {
        return info.isAboutPlan || info.source2.urlPerceived().IsEmpty() ||
               std::ranges::any_of(info.entries, isAboutLeftCover);
    });
}

void ZKTStatusLogContext::addUnconverted(const std::vector<ConversionRun::Log> &logs)
{
    // These entries carry no messages and appear in neither list. They matter for the count of
    // failed files and for converting again.
    for (const ConversionRun::Log &log : logs)
        unconverted.push_back({log.Source, log.Destination, log.EncoderName});
}

// Call it after the logs were added, so that it sees all errors and can use an existing entry
// about the batch, and before the dialog is made, which chooses its tabs in the constructor.
void ZKTStatusLogContext::explainReconvert()
{
    // If the run reached its end and has errors, the list of errors already says what is missing.
    // After a stop, more files than those may be missing, so the message is added in spite of the
    // errors.
    if (!reconvert || unconverted.empty() || (!errors.empty() && !isStopped))
        return;
    // Otherwise the tab that holds the message could be left out when there are errors.
    hidesInfos = false;
    const auto isAboutBatch = [](const ZKTStatusLogEntry &entry) {
        return entry.source2.urlPerceived().IsEmpty();
    };
    const auto entry = std::ranges::find_if(infos, isAboutBatch);
    (entry == infos.end() ? infos.emplace_back() : *entry).entries.Add(ReconvertMessage);
}

// Errors of a whole batch have no source.
std::vector<const ZKTStatusLogEntry *> ZKTStatusLogContext::entriesToReconvert() const
{
    // The pointers lead into the two vectors, so use them before entries are added to these. A
    // source can occur several times here, for example once for each encoder that failed;
    // failedSources() reduces them to one.
    std::vector<const ZKTStatusLogEntry *> found;
    for (const auto *const entries : {&unconverted, &errors})
        for (const ZKTStatusLogEntry &entry : *entries)
            if (!entry.isIncomplete && !entry.source2.urlPerceived().IsEmpty())
                found.push_back(&entry);
    return found;
}

// Lists outputs, since a source may fail for one encoder and not for another.
static std::set<XStr> listFiles(const std::vector<ZKTStatusLogEntry> &errors, bool isIncomplete)
{
    std::set<XStr> files;
    // An entry without an output is counted by its source instead.
    for (const ZKTStatusLogEntry &entry : errors)
        if (entry.isIncomplete == isIncomplete)
            files.insert(hasOutput(entry) ? entry.fnTo : entry.source2.urlPerceived());
    // Entries about a whole batch have neither an output nor a source, and would otherwise count
    // as one file.
    files.erase(XStr());
    return files;
}

size_t ZKTStatusLogContext::countFailedFiles() const
{
    // Unconverted entries are not marked as incomplete, so they pass as failed. An output in both
    // lists counts once, since listFiles() returns a set.
    std::vector<ZKTStatusLogEntry> failed = errors;
    failed.insert(failed.end(), unconverted.begin(), unconverted.end());
    return listFiles(failed, false).size();
}

size_t ZKTStatusLogContext::countIncompleteFiles() const
{
    std::set<XStr> files = listFiles(errors, true);
    // An output with both a damaged source and an error counts as failed only, so the two numbers
    // don't overlap.
    for (const XStr &failed : listFiles(errors, false))   // for example, because the disk was removed later
        files.erase(failed);
    return files.size();
}

static bool isImportant(const ZKTStatusLogEntry &info)
{
    // The message is recognized by its beginning, so the rest of the line can vary.
    const auto isAboutOlderPieces = [](const XStr &line) { return line.StartsWith(OlderPiecesMessage); };
    return info.source2.urlPerceived().IsEmpty() || std::ranges::any_of(info.entries, isAboutOlderPieces);
}

bool ZKTStatusLogContext::hasImportantInfos() const
{
    return hasKeptSources || std::ranges::any_of(infos, isImportant);
}

bool ZKTStatusLogContext::hasNewsForNextStart() const
{
    // Unlike in hasNews(), an entry about the plan doesn't count. If a message about the plan of a
    // whole batch is all there is, hasNews() is true and this is false.
    return !errors.empty() || lossyOutputs > 0 || hasKeptSources ||
           std::ranges::any_of(
               infos, [](const ZKTStatusLogEntry &info) { return isImportant(info) && !info.isAboutPlan; });
}

ZKTStatusLogDialog::ZKTStatusLogDialog(ZKTStatusLogContext context)
    : context_(std::make_shared<ZKTStatusLogContext>(std::move(context))), tabs_(new QTabBar),
      lists_(new QStackedWidget)
{
    tabs_->setObjectName("tabs");
    tabs_->setAccessibleName("Kind of messages");
    tabs_->setDrawBase(false);
    tabs_->setExpanding(false);
    // Errors come first, so they have index 0 whenever there are some; refreshCopyButton() relies
    // on that.
    if (!context_->errors.empty())
        addTab(true);
    // Without errors, this tab is added even if there is no information, and then shows the
    // message for an empty list. So there is at least one tab, and currentList() has a list to
    // return.
    if (context_->errors.empty() || (!context_->infos.empty() && !context_->hidesInfos))
        addTab(false);
    // Connect this only after the tabs were added. The first tab becomes the current one and emits
    // the signal, and refreshCopyButton() would then use copy_ before it is set.
    connect(tabs_, &QTabBar::currentChanged, this, [this](int tab) {
        lists_->setCurrentIndex(tab);
        refreshCopyButton();
    });

    copy_ = toolButton("copy", {}, "clipboard");
    // Copies the whole list even if some lines are selected; the copy shortcut is there for the
    // selection.
    connect(copy_, &QToolButton::clicked, this, [this] { copyLines(currentList(), false); });
    QHBoxLayout *head = rowLayout();
    head->addWidget(tabs_);
    head->addStretch();
    head->addWidget(copy_);
    auto *card = new Card(4);
    card->body()->addWidget(lists_);
    QVBoxLayout *content = columnLayout(nullptr, Metrics::tableMargin);
    if (!context_->summary.isEmpty()) {
        Label *const summary = headingLabel(context_->summary);
        summary->setWordWrap(true);   // it can contain a path
        content->addWidget(summary);
    }
    if (!context_->remarks.isEmpty())
        content->addWidget(noteLabel(context_->remarks));
    content->addLayout(head);
    content->addWidget(card, 1);

    QVBoxLayout *layout = columnLayout(this, 0, 0);
    layout->addLayout(content, 1);
    layout->addWidget(makeFooter());
    // The signal for the first tab came before the connection, so the button gets its text and
    // state here.
    refreshCopyButton();
}

void ZKTStatusLogDialog::addTab(bool errors)
{
    const char *const title = errors ? "Errors" : "Information";
    auto *list = new LogList(errors ? "errors" : "information", title);
    // The list is the parent of the model and deletes it.
    auto *model = new LogModel(context_, errors, list);
    // Scrolling by pixels requires the heights of all rows, and each message is wrapped to find its height.
    // If the scroll bar appeared only afterwards, the list would become narrower, and all rows be arranged
    // again.
    constexpr int maxMeasuredRows = 500;
    // Counts files, not their messages. A list of 500 files still scrolls by pixels, one of 501 by
    // rows.
    if (model->rowCount() > maxMeasuredRows) {
        list->setVerticalScrollMode(QAbstractItemView::ScrollPerItem);
        list->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    }
    list->setModel(model);
    list->setItemDelegate(new MessageDelegate(list));
    // With uniform heights, the view would take the height of one row for all, and wrapped
    // messages would be cut off.
    list->setUniformRowHeights(false);
    list->setHeaderHidden(true);
    list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    list->setTextElideMode(Qt::ElideMiddle);
    list->setEmptyMessage("check-circle", "There is nothing to report");
    // The list and its tab are added in the same order, so the index of a tab is also that of its
    // list.
    lists_->addWidget(list);
    tabs_->addTab(title);
}

QWidget *ZKTStatusLogDialog::makeFooter()
{
    auto *footer = new Footer(Metrics::tableMargin);
    // An error about the whole batch or a damaged source leaves nothing to convert again, and the
    // button is left out.
    if (context_->reconvert && !failedSources().empty()) {
        QPushButton *again = pushButton("reconvert", "&Re-Convert", "arrow-repeat");
        again->setToolTip("Convert the files that failed or were not started");
        connect(again, &QPushButton::clicked, this,
                [this] { context_->reconvert(failedSources(), shared_from_this()); });
        footer->addLeading(again);
    }
    if (context_->ejectDisc) {
        QPushButton *eject = pushButton("closeAndEject", "Close and E&ject", "eject-fill");
        connect(eject, &QPushButton::clicked, this, [this] {
            context_->ejectDisc();
            panelCancel();
        });
        footer->addLeading(eject);
    }
    QPushButton *ok = primaryButton("ok", "OK");
    // OK leaves the dialog in the same way as canceling, since there is nothing here to confirm.
    connect(ok, &QPushButton::clicked, this, &ZKTStatusLogDialog::panelCancel);
    footer->buttons()->addButton(ok, QDialogButtonBox::AcceptRole);
    return footer;
}

QString ZKTStatusLogDialog::panelName() const
{
    // Gives "Conversion Errors & Status Information", for example, or "Conversion Status
    // Information" without errors.
    const QString action =
        context_->titleActionOverride.isEmpty() ? "Conversion" : context_->titleActionOverride;
    return action + (context_->errors.empty() ? " Status Information" : " Errors & Status Information");
}

// Earlier, Qt would arrange all messages again for each change of the window.
void ZKTStatusLogDialog::panelDidBecomeVisible()
{
    // Expands the files at the first showing only, so those that the user has collapsed stay so
    // when the panel is shown again.
    if (!std::exchange(isExpanded_, true))
        for (QTreeView *list : lists_->findChildren<QTreeView *>())
            list->expandToDepth(0);   // after expandAll(), each new width takes a second for 20,000 errors
}

QWidget *ZKTStatusLogDialog::panelInitialFirstResponder()
{
    return currentList();
}

void ZKTStatusLogDialog::forgetStored()
{
    deleteFromStoredStatusLog(*context_);
}

void ZKTStatusLogDialog::panelCancel()
{
    forgetStored();
    runInBackground(DeleteFilesOnReconnectedDisks);   // no further conversion may do it
    // The stored log is dropped even without a host, which is then simply not told.
    if (host())
        host()->conversionAllDone();
}

QTreeView *ZKTStatusLogDialog::currentList() const
{
    // The cast holds because addTab() puts nothing but lists into the stack.
    return static_cast<QTreeView *>(lists_->currentWidget());
}

void ZKTStatusLogDialog::refreshCopyButton()
{
    // Both tests are needed: without errors, the tab at index 0 is the one with information.
    const bool showsErrors = !context_->errors.empty() && tabs_->currentIndex() == 0;
    copy_->setText(showsErrors ? "Copy Errors to Clipboard" : "Copy Info to Clipboard");
    copy_->setEnabled(currentList()->model()->rowCount() > 0);
}

// Returns each source once, although it may have failed for several encoders.
std::vector<QXConvertSource> ZKTStatusLogDialog::failedSources() const
{
    std::vector<QXConvertSource> sources;
    std::set<XFileName> seen;
    // The first entry of a source wins, and the order of the entries is kept. If a song failed for
    // two encoders, the second insert() returns false and the song is passed on once.
    for (const ZKTStatusLogEntry *const entry : context_->entriesToReconvert())
        if (seen.insert(entry->source2.urlForConversion()).second)
            sources.push_back(entry->source2);
    return sources;
}

#include "status_log.moc"
