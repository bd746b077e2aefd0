/*
 * Shows pages of settings beside a list of their names and stores the edits of all opened pages in
 * one transaction. The list's current row decides which page is shown, and a page is created when
 * its row is first selected. At that moment the page writes its values once, as a baseline. A
 * commit lets it write again and passes both results to the transaction. Accepting validates first
 * and then commits, and closes the window if both succeed.
 */
#include "ui/toolkit/options_window.h"

#include "core/files/files.h"
#include "core/settings/settings.h"
#include "ui/models/text.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/shapes.h"
#include "ui/toolkit/theme.h"

#include <QLineEdit>
#include <QListWidget>
#include <QScrollArea>
#include <QStackedWidget>
#include <QStyledItemDelegate>

#include <utility>

namespace
{

class PageNameDelegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QSize sizeHint(const QStyleOptionViewItem &, const QModelIndex &index) const override
    {
        // Measured in bold, as the selected name is drawn, so that the column needn't grow with
        // the selection. Of the 56, 38 are for the icon at the left of the text, which leaves 18
        // at its right.
        return {QFontMetrics(boldFont()).horizontalAdvance(index.data().toString()) + scaled(56), scaled(36)};
    }
    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const bool isSelected = option.state & QStyle::State_Selected;
        const bool isEnabled = index.flags() & Qt::ItemIsEnabled;
        const int radius = scaled(Metrics::controlRadius);
        painter->save();
        // The highlight comes from the active colours, so it stays the same when the window loses
        // the focus.
        if (isSelected)
            paintRounded(*painter, option.rect, radius,
                         blendColors(option.palette.color(QPalette::Active, QPalette::Highlight),
                                     option.palette.color(QPalette::Window), 0.2));
        // Qt sets this attribute on a window when the focus is moved with the keyboard, so a mouse
        // click alone shows no ring.
        if (option.state & QStyle::State_HasFocus &&
            option.widget->window()->testAttribute(Qt::WA_KeyboardFocusChange))
            paintFocusRing(*painter, option.rect, option.palette, radius);
        const QRect symbol(option.rect.left() + scaled(12), option.rect.top(), scaled(Metrics::iconSize),
                           option.rect.height());
        index.data(Qt::DecorationRole)
            .value<QIcon>()
            .paint(painter, symbol, Qt::AlignCenter, isEnabled ? QIcon::Normal : QIcon::Disabled);
        painter->setFont(isSelected ? boldFont() : option.font);
        painter->setPen(toneColor(isEnabled ? Tone::Normal : Tone::Disabled, option.palette));
        painter->drawText(option.rect.adjusted(scaled(38), 0, 0, 0), Qt::AlignVCenter,
                          index.data().toString());
        painter->restore();
    }
};

}   // namespace

OptionsWindow::OptionsWindow(const QString &title)
    : Sheet(title), pageList_(new QListWidget), stack_(new QStackedWidget)
{
    pageList_->setObjectName("pages");
    pageList_->setAccessibleName("Pages");
    pageList_->setFrameShape(QFrame::NoFrame);
    pageList_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    pageList_->viewport()->setAutoFillBackground(false);
    pageList_->setItemDelegate(new PageNameDelegate(pageList_));
    QVBoxLayout *const side = columnLayout(nullptr, Metrics::gap);
    side->addWidget(pageList_);
    QHBoxLayout *const row = rowLayout(nullptr, 0, 0);
    row->addLayout(side);
    row->addWidget(hairline(Qt::Vertical));
    row->addWidget(stack_, 1);
    body()->setContentsMargins({});
    body()->addLayout(row);
    setPreferredSize(900, 600);
    stack_->setMinimumHeight(scaled(320));
    connect(pageList_, &QListWidget::currentRowChanged, this, &OptionsWindow::openPage);
}

int OptionsWindow::addPage(const QString &name, const QString &iconName,
                           std::function<QXPanelCommit *()> make)
{
    // Stored before the list gets its item, so that each row the list can report has an entry
    // here.
    pages_.push_back({std::move(make)});
    pageList_->addItem(new QListWidgetItem(icon(iconName), name));
    pageList_->setFixedWidth(std::max(pageList_->sizeHintForColumn(0), scaled(172)));
    return pageList_->count() - 1;
}

void OptionsWindow::setVisible(bool visible)
{
    // A page that the caller chose with showPage before showing the window is kept.
    if (visible && pageList_->currentRow() < 0)
        showPage(0);
    Sheet::setVisible(visible);
}

void OptionsWindow::showPage(int index)
{
    // The list's signal then calls openPage. It isn't emitted if the row is current already.
    pageList_->setCurrentRow(index);
}

int OptionsWindow::currentPage() const
{
    return pageList_->currentRow();
}

QXPanelCommit *OptionsWindow::page(int index) const
{
    // An index out of range throws std::out_of_range. So does -1, which the cast turns into a huge
    // number.
    return pages_.at(static_cast<size_t>(index)).widget;
}

void OptionsWindow::setPageEnabled(int index, bool enabled)
{
    QListWidgetItem *const item = pageList_->item(index);
    item->setFlags(item->flags().setFlag(Qt::ItemIsEnabled, enabled));
}

void OptionsWindow::openPage(int index)
{
    // The list reports -1 when it has no current row.
    if (index < 0)
        return;
    // The reference points into the vector, so "make" must not add pages.
    Page &page = pages_[static_cast<size_t>(index)];
    if (!page.widget) {
        // At first this holds all settings as they are stored, which the page reads while it is
        // created. Then the unedited page writes its values on top of them, and the result becomes
        // the baseline. A value that the page changes merely by loading it is therefore in the
        // baseline too, and doesn't count as an edit.
        page.knownSettings = ReadSettings();
        const XRegistrySnapshot known(page.knownSettings);
        page.widget = page.make();
        page.knownSettings = collectSettings(page);
        auto *const padded = new QWidget;
        columnLayout(padded, Metrics::pageMargin)->addWidget(page.widget);
        page.frame = scrollArea(padded);
        stack_->addWidget(page.frame);
        orderTabsByLayout(this);
    }
    stack_->setCurrentWidget(page.frame);
    Q_EMIT pageShown(index);
}

bool OptionsWindow::validate()
{
    for (size_t index = 0; index < pages_.size(); ++index)
        if (QXPanelCommit *const page = pages_[index].widget; page && !page->panelValidate()) {
            // The page has just told the user what is wrong, so it is brought into view. Later
            // pages aren't checked until the next attempt.
            showPage(static_cast<int>(index));
            return false;
        }
    return true;
}

// Returns the settings that the page knows, with the values that it shows.
std::shared_ptr<const XJSON::AnyType> OptionsWindow::collectSettings(const Page &page)
{
    const XRegistrySnapshot known(page.knownSettings);
    // This transaction is not committed. It collects what panelCommit writes, which is then
    // applied to the known settings.
    const XRegistryTransaction values;
    page.widget->panelCommit();
    return values.ApplyTo(*page.knownSettings);
}

bool OptionsWindow::commit()
{
    XRegistryTransaction transaction;
    std::vector<std::shared_ptr<const XJSON::AnyType>> edited;
    for (const Page &page : pages_) {
        // Unopened pages get a null entry, so that both vectors have the same indexes.
        edited.push_back(page.widget ? collectSettings(page) : nullptr);
        if (page.widget)
            transaction.AddEdits(*page.knownSettings, *edited.back());
    }
    if (transaction.Commit()) {
        // What was stored is the new baseline, so a second commit finds no edits. After a failure
        // the old baseline stays, and the next attempt finds the same edits again.
        for (size_t i = 0; i < pages_.size(); ++i)
            pages_[i].knownSettings = edited[i];
        return true;
    }
    tell(this, "The settings could not be saved.",
         toQ(XRegistry::GetStoreFilePath() + L": " + GetLastErrorText()));
    return false;
}

void OptionsWindow::accept()
{
    if (QWidget *const edited = focusWidget())   // some fields complete their text when they lose the focus
        edited->clearFocus();
    if (validate() && commit())
        Sheet::accept();
}

void OptionsWindow::acceptOrDiscard()
{
    const bool isParentClosed = parentWidget() && !parentWidget()->window()->isVisible();
    accept();
    // A successful accept hides the window, so from here on validating or saving has failed.
    if (!isVisible())
        return;
    QStringList texts;
    for (const QLineEdit *const field : findChildren<QLineEdit *>())
        texts << field->text();
    // Remembers the current texts and compares them with those of the last failure. On the first
    // failure there are none, so the window stays open. If a field with "abc" was refused and
    // still contains "abc" at the next call, the edits are discarded; with "abd" the window stays
    // open once more.
    if (std::exchange(refusedTexts_, texts) == texts || isParentClosed)
        Sheet::reject();
}
