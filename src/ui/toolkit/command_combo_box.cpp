/*
 * Marks commands with an item role, and disables the marked items just while QComboBox handles a
 * key.
 */
#include "ui/toolkit/command_combo_box.h"

#include <QStandardItemModel>

constexpr int CommandRole = Qt::UserRole + 1;   // true for commands

void CommandComboBox::addCommand(const QString &title, const QVariant &data)
{
    addItem(title, data);
    setItemData(count() - 1, true, CommandRole);
}

// The closed list skips disabled items.
void CommandComboBox::keyPressEvent(QKeyEvent *event)
{
    enableCommands(false);
    QComboBox::keyPressEvent(event);
    enableCommands(true);
}

void CommandComboBox::enableCommands(bool enable)
{
    // The cast relies on the model that QComboBox creates itself; a model of another type would
    // break it.
    for (int item = 0; item < count(); ++item)
        if (itemData(item, CommandRole).toBool())
            static_cast<QStandardItemModel *>(model())->item(item)->setEnabled(enable);
}
