#include "ui/panels/status_log.h"

#include "core/files/paths.h"
#include "engine/no_file.h"
#include "engine/queries/report_recorder.h"
#include "ui/models/text.h"
#include "ui/panels/stored_log.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/item_delegate.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QClipboard>
#include <QDialogButtonBox>
#include <QGuiApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QPainter>
#include <QStackedWidget>
#include <QStandardItemModel>
#include <QTabBar>
#include <QTextLayout>

#include <cmath>

namespace
{

bool hasOutput(const ZKTStatusLogEntry &entry)
{
    return WritesFile(entry.fnTo);
}

// Contains only the file name, so that it is never truncated; the folder is in the detail text.
QString headerText(const ZKTStatusLogEntry &entry, bool isError)
{
    const size_t files = entry.source2.files().Count();   // more than one if they are joined
    if (const XFileName &source = entry.source2.urlPerceived(); !source.IsEmpty())
        return toQ(GetFileName(source)) + (files > 1 ? QString(" and %1 more").arg(files - 1) : QString());
    return isError ? "Errors of the whole batch" : "Information about the whole batch";
}

QString headerDetail(const ZKTStatusLogEntry &entry)
{
    const XFileName &source = entry.source2.urlPerceived();
    QStringList details;
    if (source.Contains(L"/"))   // a track of a disc has no folder
        details << "in " + toQ(HomeRelativeDisplayPath(RemoveTrailingSlashes(GetParentFolder(source))));
    if (!entry.encoderName.IsEmpty())
        details << "to " + toQ(entry.encoderName);
    return details.join(", ");
}

constexpr int CopiedTextRole = Qt::UserRole;

// Unlike the list, the copied text also names the kind of the messages and the output.
QString copiedHeader(const ZKTStatusLogEntry &entry, bool isError)
{
    if (entry.source2.urlPerceived().IsEmpty())
        return headerText(entry, isError);
    const QString text = QString("%1 converting to %2, '%3'")
                             .arg(isError ? "Error" : "Information", toQ(entry.encoderName),
                                  toQ(entry.source2.perceivedFilename()));
    return hasOutput(entry) ? text + " to '" + toQ(entry.fnTo) + '\'' : text;
}

QStandardItem *makeItem(const ZKTStatusLogEntry &entry, bool isError)
{
    const QString text = headerText(entry, isError), detail = headerDetail(entry);
    auto *item = new QStandardItem(text);
    item->setEditable(false);
    item->setData(true, BoldRole);
    item->setData(detail, DetailRole);
    item->setData(copiedHeader(entry, isError), CopiedTextRole);
    item->setData(QString(text + ' ' + detail).trimmed(), Qt::AccessibleTextRole);
    if (hasOutput(entry))
        item->setToolTip(toQ(entry.source2.urlPerceived() + L"\nto " + entry.fnTo));
    const auto &[icon, tone] = entry.isIncomplete ? std::pair("exclamation-triangle-fill", Tone::Warning)
                               : isError          ? std::pair("x-octagon-fill", Tone::Bad)
                                                  : std::pair("info-circle-fill", Tone::Link);
    item->setData(icon, IconNameRole);
    item->setData(static_cast<int>(tone), IconToneRole);
    for (const XStr &line : entry.entries) {
        auto *message = new QStandardItem(toQ(WithoutFunctionName(line)));
        message->setEditable(false);
        message->setData("   " + message->text(), CopiedTextRole);
        item->appendRow(message);
    }
    return item;
}

void copyLines(const QTreeView *list, bool onlySelected)
{
    const QAbstractItemModel *model = list->model();
    QStringList lines;
    const auto add = [&](const QModelIndex &index) {
        if (!onlySelected || list->selectionModel()->isSelected(index))
            lines.append(index.data(CopiedTextRole).toString());
    };
    for (int file = 0; file < model->rowCount(); ++file) {
        const QModelIndex header = model->index(file, 0);
        add(header);
        for (int line = 0; line < model->rowCount(header); ++line)
            add(model->index(line, 0, header));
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
    for (QTextLine line = text.createLine(); line.isValid(); line = text.createLine()) {
        line.setLineWidth(width);
        line.setPosition({0, height});
        height += line.height();
    }
    text.endLayout();
    return static_cast<int>(std::ceil(height));
}

// Wraps messages instead of truncating them, since they contain long paths, and the reason of an error comes
// last.
class MessageDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;

    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const QSize size = ItemDelegate::sizeHint(option, index);
        const auto *const list = qobject_cast<const QTreeView *>(option.widget);
        if (!index.parent().isValid() || !list)
            return size;
        QTextLayout text(index.data().toString(), list->font());
        const int height =
            wrapText(text, list->viewport()->width() - 2 * list->indentation() - 2 * scaled(Metrics::gap));
        return {0, std::max(height + size.height() - list->fontMetrics().height(), size.height())};
    }

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        if (!index.parent().isValid())
            return ItemDelegate::paint(painter, option, index);
        QStyleOptionViewItem cell = option;
        initStyleOption(&cell, index);
        paintBackground(painter, cell);
        painter->setPen(cell.palette.color(QPalette::Text));
        QTextLayout text(index.data().toString(), cell.font);
        const int margin = scaled(Metrics::gap);
        const int height = wrapText(text, cell.rect.width() - 2 * margin);
        text.draw(painter, cell.rect.topLeft() + QPoint(margin, (cell.rect.height() - height) / 2));
    }
};

// Copies all selected lines; Qt's item views would copy only the current cell.
class LogList : public ZKTOutlineView
{
    Q_OBJECT

public:
    using ZKTOutlineView::ZKTOutlineView;

public Q_SLOTS:
    void copy() { copyLines(this, selectionModel()->hasSelection()); }   // called by name from the Edit menu

protected:
    void resizeEvent(QResizeEvent *event) override
    {
        ZKTOutlineView::resizeEvent(event);
        scheduleDelayedItemsLayout();   // the height of wrapped text changes
    }

    void keyPressEvent(QKeyEvent *event) override
    {
        if (event->matches(QKeySequence::Copy))
            copy();
        else
            ZKTOutlineView::keyPressEvent(event);
    }
};

}   // namespace

void ZKTStatusLogContext::addLogs(const std::vector<ConversionRun::Log> &logs)
{
    for (const ConversionRun::Log &log : logs) {
        hasKeptSources = hasKeptSources || log.IsSourceKept;
        if (!log.Errors.IsEmpty())
            errors.push_back({log.Source, log.Destination, log.EncoderName, log.Errors});
        else if (!log.Damage.IsEmpty())
            errors.push_back({log.Source, log.Destination, log.EncoderName, log.Damage, true});
        if (!log.Infos.IsEmpty())
            infos.push_back({log.Source, log.Destination, log.EncoderName, log.Infos});
    }
}

// Counts outputs, since a source may fail for one encoder and not for another. Errors of a task that
// processes the outputs afterwards have such an output as their source.
static size_t countFiles(const std::vector<ZKTStatusLogEntry> &errors, bool isIncomplete)
{
    std::set<XStr> files;
    for (const ZKTStatusLogEntry &entry : errors)
        if (entry.isIncomplete == isIncomplete)
            files.insert(hasOutput(entry) ? entry.fnTo : entry.source2.urlPerceived());
    files.erase(XStr());
    return files.size();
}

size_t ZKTStatusLogContext::countFailedFiles() const
{
    return countFiles(errors, false);
}

size_t ZKTStatusLogContext::countIncompleteFiles() const
{
    return countFiles(errors, true);
}

bool ZKTStatusLogContext::hasImportantInfos() const
{
    return hasKeptSources || std::ranges::any_of(infos, [](const ZKTStatusLogEntry &entry) {
               return entry.source2.urlPerceived().IsEmpty();
           });
}

ZKTStatusLogDialog::ZKTStatusLogDialog(ZKTStatusLogContext context)
    : context_(std::move(context)), tabs_(new QTabBar), lists_(new QStackedWidget)
{
    tabs_->setObjectName("tabs");
    tabs_->setAccessibleName("Kind of messages");
    tabs_->setDrawBase(false);
    tabs_->setExpanding(false);
    if (!context_.errors.empty())
        addTab(true);
    if (context_.errors.empty() || !context_.infos.empty())
        addTab(false);
    connect(tabs_, &QTabBar::currentChanged, this, [this](int tab) {
        lists_->setCurrentIndex(tab);
        refreshCopyButton();
    });

    copy_ = toolButton("copy", {}, "clipboard");
    connect(copy_, &QToolButton::clicked, this, [this] { copyLines(currentList(), false); });
    QHBoxLayout *head = rowLayout();
    head->addWidget(tabs_);
    head->addStretch();
    head->addWidget(copy_);
    auto *card = new Card(4);
    card->body()->addWidget(lists_);
    QVBoxLayout *content = columnLayout(nullptr, Metrics::tableMargin);
    if (!context_.summary.isEmpty())
        content->addWidget(headingLabel(context_.summary));
    content->addLayout(head);
    content->addWidget(card, 1);

    QVBoxLayout *layout = columnLayout(this, 0, 0);
    layout->addLayout(content, 1);
    layout->addWidget(makeFooter());
    refreshCopyButton();
}

void ZKTStatusLogDialog::addTab(bool errors)
{
    const char *const title = errors ? "Errors" : "Information";
    auto *list = new LogList(errors ? "errors" : "information", title);
    auto *model = new QStandardItemModel(0, 1, list);
    for (const ZKTStatusLogEntry &entry : errors ? context_.errors : context_.infos)
        model->appendRow(makeItem(entry, errors));
    list->setModel(model);
    // Scrolling by pixels requires the heights of all rows, and each message is wrapped to find its height.
    constexpr int maxMeasuredRows = 500;
    if (model->rowCount() > maxMeasuredRows)
        list->setVerticalScrollMode(QAbstractItemView::ScrollPerItem);
    list->setItemDelegate(new MessageDelegate(list));
    list->setUniformRowHeights(false);
    list->setHeaderHidden(true);
    list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    list->setTextElideMode(Qt::ElideMiddle);
    list->setEmptyMessage("check-circle", "There is nothing to report");
    list->expandAll();
    lists_->addWidget(list);
    tabs_->addTab(title);
}

QWidget *ZKTStatusLogDialog::makeFooter()
{
    auto *footer = new Footer(Metrics::tableMargin);
    if (context_.reconvert && !failedSources().empty()) {
        QPushButton *again = pushButton("reconvert", "&Re-Convert", "arrow-repeat");
        again->setToolTip("Convert the files that failed again");
        connect(again, &QPushButton::clicked, this,
                [this] { context_.reconvert(failedSources(), shared_from_this()); });
        footer->addLeading(again);
    }
    if (context_.ejectDisc) {
        QPushButton *eject = pushButton("closeAndEject", "Close and E&ject", "eject-fill");
        connect(eject, &QPushButton::clicked, this, [this] {
            context_.ejectDisc();
            panelCancel();
        });
        footer->addLeading(eject);
    }
    QPushButton *ok = primaryButton("ok", "OK");
    connect(ok, &QPushButton::clicked, this, &ZKTStatusLogDialog::panelCancel);
    footer->buttons()->addButton(ok, QDialogButtonBox::AcceptRole);
    return footer;
}

QString ZKTStatusLogDialog::panelName() const
{
    const QString action =
        context_.titleActionOverride.isEmpty() ? "Conversion" : context_.titleActionOverride;
    return action + (context_.errors.empty() ? " Status Information" : " Errors & Status Information");
}

QWidget *ZKTStatusLogDialog::panelInitialFirstResponder()
{
    return currentList();
}

void ZKTStatusLogDialog::panelCancel()
{
    deleteStoredStatusLog();
    if (host())
        host()->conversionAllDone();
}

void ZKTStatusLogDialog::keyPressEvent(QKeyEvent *event)
{
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        panelCancel();
    else
        ZKTPanel::keyPressEvent(event);
}

QTreeView *ZKTStatusLogDialog::currentList() const
{
    return static_cast<QTreeView *>(lists_->currentWidget());
}

void ZKTStatusLogDialog::refreshCopyButton()
{
    const bool showsErrors = !context_.errors.empty() && tabs_->currentIndex() == 0;
    copy_->setText(showsErrors ? "Copy Errors to Clipboard" : "Copy Info to Clipboard");
    copy_->setEnabled(currentList()->model()->rowCount() > 0);
}

// Returns each source once, although it may have failed for several encoders. Errors of a whole batch have no
// source.
std::vector<QXConvertSource> ZKTStatusLogDialog::failedSources() const
{
    std::vector<QXConvertSource> sources;
    std::set<XFileName> seen;
    for (const ZKTStatusLogEntry &entry : context_.errors)
        if (const XFileName &path = entry.source2.urlForConversion();
            !entry.isIncomplete && !path.IsEmpty() && seen.insert(path).second)
            sources.push_back(entry.source2);
    return sources;
}

#include "status_log.moc"
