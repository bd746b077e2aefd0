#pragma once

#include <QBoxLayout>
#include <QFormLayout>
#include <QWidget>

#include <vector>

class Label;
class QDialogButtonBox;
class QScrollArea;
class QSplitter;
class QToolButton;

// Layouts and containers that all windows are built from. Margins and gaps are given before scaling.

QVBoxLayout *columnLayout(QWidget *parent = nullptr, int margin = 0, int gap = 8);
QHBoxLayout *rowLayout(QWidget *parent = nullptr, int margin = 0, int gap = 8);
QFormLayout *formLayout(QWidget *parent = nullptr);   // labels at the left; fields grow, and long rows wrap
void addRow(QFormLayout *form, const QString &label, QWidget *control);   // with a buddy label

QWidget *hairline(Qt::Orientation orientation = Qt::Horizontal);
// Makes a scroll area without a frame, which scrolls only vertically. It grows to any height, or only to that
// of its content. With FullContent, it also gets no smaller, except where the screen is too small.
enum class ScrollAreaHeight { Any, FitContent, FullContent };
QScrollArea *scrollArea(QWidget *content, ScrollAreaHeight height = ScrollAreaHeight::Any);

// Restores the stored sizes of the panes, and stores those that the user gives them.
void rememberPaneSizes(QSplitter *panes, const QString &key);

// Makes the Tab order follow the layouts instead of the order in which the controls were created. Hosts and
// sheets call it.
void orderTabsByLayout(QWidget *window);

// A rounded rectangle in the colour of text fields, which holds other controls. For tables, use a padding of
// 4.
class Card : public QWidget
{
public:
    explicit Card(int padding = 16, QWidget *parent = nullptr);
    QVBoxLayout *body() const;

protected:
    void paintEvent(QPaintEvent *event) override;
};

// A card under a bold heading. Buttons for its contents are at the right of the heading.
class Group : public QWidget
{
public:
    explicit Group(const QString &heading, int padding = 16, QWidget *parent = nullptr);
    QVBoxLayout *body() const { return card_->body(); }
    Label *heading() const { return heading_; }
    void setLogo(const QIcon &logo);       // before the heading
    void setDetail(const QString &text);   // secondary text after the heading
    void addButton(QWidget *button);

private:
    Label *heading_;
    Label *detail_;
    QHBoxLayout *headingRow_;
    Card *card_;
};

// A row of controls with a hairline below it, for the top of a window. When it is too narrow for all texts,
// buttons with an icon show only the icon.
class Toolbar : public QWidget
{
public:
    explicit Toolbar(QWidget *parent = nullptr);
    QHBoxLayout *row() const { return row_; }
    void addSeparator();

    QSize minimumSizeHint() const override;

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void setTextsShown(bool areShown);

    QHBoxLayout *row_;
    std::vector<QToolButton *> iconOnlyButtons_;
    int widthWithTexts_ = 0;   // while the texts are hidden
};

// A row with a hairline above it, for the bottom of a window: leading controls, then the buttons at the
// right.
class Footer : public QWidget
{
public:
    explicit Footer(int margin = 24, QWidget *parent = nullptr);
    void addLeading(QWidget *control, int stretch = 0);
    QDialogButtonBox *buttons() const { return buttons_; }

private:
    QHBoxLayout *row_;
    QDialogButtonBox *buttons_;
};
