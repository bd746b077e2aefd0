/*
 * Keeps the optional columns of a table's header in step with a context menu and with the stored
 * window state. The entries of columns_ correspond by index to the logical sections from
 * firstColumn_ on, while order and visibility live in the header itself and are read back from
 * there. Menu choices go through showColumns and are then saved, whereas dragging a section or its
 * edge saves directly from the header's signals. The table needs its sections before construction,
 * since the constructor already sizes, hides and moves them.
 */
#include "ui/panels/table_columns.h"

#include "audio/audio_texts.h"
#include "ui/models/text.h"
#include "ui/models/window_state.h"
#include "ui/toolkit/theme.h"

#include <QDateTime>
#include <QHeaderView>
#include <QLocale>
#include <QMenu>
#include <QScopedValueRollback>
#include <QTableView>

// Returns a long sample value for a column whose texts depend on the user's locale or units.
static QString sampleText(const FileColumn &column)
{
    const std::string_view name = column.name;
    // Day, month and hour have two digits here, so that dates with shorter numbers fit as well.
    if (column.kind == FileColumn::Date)
        return QLocale().toString(QDateTime({2028, 12, 28}, {22, 58, 58}), QLocale::ShortFormat);
    return toQ(name == "Size"          ? FormatSize(888'888'888)
               : name == "Bit Rate"    ? FormatBitRate(4'608'000, 2, 96'000)
               : name == "Channels"    ? FormatChannels(2)
               : name == "Sample Rate" ? FormatSampleRate(48'000)
                                       : XStr());
}

ZKTTableColumns::ZKTTableColumns(QTableView *table, bool haveFolder, const QString &autosaveName,
                                 int firstColumn)
    : QObject(table), header_(table->horizontalHeader()), columns_(fileColumns(haveFolder)),
      defaults_(defaultFileColumns(haveFolder)), autosaveName_(autosaveName), firstColumn_(firstColumn),
      menu_(new QMenu("Columns", table))
{
    header_->setSectionsMovable(true);
    header_->setContextMenuPolicy(Qt::CustomContextMenu);
    // Runs before sectionResized is connected, so computed widths are not stored as if the user
    // had chosen them.
    for (const FileColumn &column : columns_)
        header_->resizeSection(sectionOf(column.name), widthOf(column));
    buildMenu();
    const QVariant stored = autosaveName_.isEmpty() ? QVariant() : loadWindowState(visibleColumnsKey());
    showColumns(stored.isValid() ? stored.toStringList() : defaults_);

    connect(header_, &QWidget::customContextMenuRequested, this,
            [this](const QPoint &position) { menu_->popup(header_->mapToGlobal(position)); });
    // moveSection emits this too, so without the flag showColumns would store half-finished
    // orders.
    connect(header_, &QHeaderView::sectionMoved, this, [this] {
        if (!isArranging_)
            saveVisibleColumns();
    });
    connect(header_, &QHeaderView::sectionResized, this, [this](int section, int, int width) {
        // A section before firstColumn_ gives a negative difference, which the cast turns into a
        // huge number: section 0 with firstColumn_ 1 is then rejected by the size check below.
        const auto column = static_cast<size_t>(section - firstColumn_);
        if (isArranging_ || autosaveName_.isEmpty() || column >= columns_.size() || width <= 0)
            return;
        // The width that fills a large window would not fit into a smaller one.
        const bool isStretched =
            header_->stretchLastSection() && visibleColumns().last() == columns_[column].name;
        // The empty value takes the place of an earlier width, and widthOf then computes one, as
        // toInt() gives 0 for it.
        saveWindowState(widthKey(columns_[column]), isStretched ? QVariant() : width);
    });
}

void ZKTTableColumns::buildMenu()
{
    addMenuItems(menu_, FileColumn::Main);
    menu_->addSeparator();
    addMenuItems(menu_->addMenu("Tags"), FileColumn::Tags);
    addMenuItems(menu_->addMenu("Extended Properties"), FileColumn::ExtendedProperties);
    menu_->addSeparator();
    menu_->addAction("Default Columns", this, [this] {
        showColumns(defaults_);
        saveVisibleColumns();
    });
}

void ZKTTableColumns::addMenuItems(QMenu *menu, FileColumn::Group group)
{
    QStringList names;
    for (const FileColumn &column : columns_)
        if (column.group == group)
            names.append(column.name);
    // The other groups keep the order of columns_.
    if (group == FileColumn::Tags)
        std::sort(names.begin(), names.end(),
                  [](const QString &a, const QString &b) { return compareNaturally(a, b) < 0; });
    for (const QString &name : names) {
        // The text of the item must stay the plain column name, since showColumns compares it with
        // the names to set the check mark.
        QAction *item = menu->addAction(name, this, [this, name] { toggleColumn(name); });
        item->setCheckable(true);
        items_.append(item);
    }
}

// Goes by visual position, so the names come in the order that the user sees, which is also the
// order that showColumns expects.
QStringList ZKTTableColumns::visibleColumns() const
{
    QStringList names;
    for (int position = 0; position < header_->count(); ++position) {
        const int section = header_->logicalIndex(position);
        if (const auto column = static_cast<size_t>(section - firstColumn_);
            column < columns_.size() && !header_->isSectionHidden(section))
            names.append(columns_[column].name);
    }
    return names;
}

// Always shows at least one column: without a header, the user couldn't open the menu.
void ZKTTableColumns::showColumns(QStringList names)
{
    const QScopedValueRollback arranging(isArranging_, true);
    names.removeDuplicates();
    // Stored names may match no column, and their section of -1 must not reach the header.
    names.removeIf([this](const QString &name) { return sectionOf(name) < 0; });
    if (names.isEmpty())
        names.append(columns_.front().name);
    for (const FileColumn &column : columns_)
        header_->setSectionHidden(sectionOf(column.name), !names.contains(column.name));
    int position = firstColumn_;
    // Visual indexes are looked up anew for each name, as every move shifts other sections. With
    // firstColumn_ 1 and the names B and A, B goes to position 1 and A to 2, which pushes hidden
    // sections behind them.
    for (const QString &name : names)
        header_->moveSection(header_->visualIndex(sectionOf(name)), position++);
    for (QAction *item : items_)
        item->setChecked(names.contains(item->text()));
}

void ZKTTableColumns::toggleColumn(const QString &name)
{
    QStringList names = visibleColumns();
    if (!names.removeOne(name))
        names.append(name);
    showColumns(names);
    // Saves what the header shows rather than names, since showColumns puts the first column back
    // when the last visible one is switched off.
    saveVisibleColumns();
}

void ZKTTableColumns::saveVisibleColumns()
{
    if (!autosaveName_.isEmpty())
        saveWindowState(visibleColumnsKey(), visibleColumns());
}

// Returns the logical section, which doesn't change when columns are moved, or -1 for an unknown
// name. The third column has section 3 if firstColumn_ is 1.
int ZKTTableColumns::sectionOf(const QString &name) const
{
    const auto found = std::ranges::find_if(
        columns_, [&](const FileColumn &column) { return name == QLatin1String(column.name); });
    return found == columns_.end() ? -1 : firstColumn_ + static_cast<int>(found - columns_.begin());
}

int ZKTTableColumns::widthOf(const FileColumn &column) const
{
    // A stored width comes from the header itself, so it is returned without scaling.
    const int stored = autosaveName_.isEmpty() ? 0 : loadWindowState(widthKey(column)).toInt();
    if (stored > 0)
        return stored;
    // Columns without a sample have an empty text, so their title decides here.
    const int text = std::max(QFontMetrics(QFont()).horizontalAdvance(sampleText(column)),
                              header_->fontMetrics().horizontalAdvance(column.name));
    return std::max(scaled(column.defaultWidth), text + scaled(2 * Metrics::gap + 4));
}

QString ZKTTableColumns::widthKey(const FileColumn &column) const
{
    return autosaveName_ + " : column " + column.name;
}
