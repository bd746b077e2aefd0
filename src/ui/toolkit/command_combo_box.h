#pragma once

#include <QComboBox>

// A drop-down list with commands among its values. They can only be chosen in the open list: in the closed
// one, keys choose values.
class CommandComboBox : public QComboBox
{
public:
    using QComboBox::QComboBox;
    void addCommand(const QString &title, const QVariant &data = {});

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    void enableCommands(bool enable);
};
