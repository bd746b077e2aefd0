#pragma once

#include <QBoxLayout>
#include <QFormLayout>
#include <QWidget>

#include <vector>

class Label;
class QDialogButtonBox;
class QScrollArea;
class QToolButton;

// The parts that windows are put together from. Margins and gaps are given before scaling.

QVBoxLayout *columnLayout(QWidget *parent = nullptr, int margin = 0, int gap = 8);
QHBoxLayout *rowLayout(QWidget *parent = nullptr, int margin = 0, int gap = 8);
QFormLayout *
formLayout(QWidget *parent = nullptr);   // labels left, fields growing, rows wrapping when narrow
void addRow(QFormLayout *form, const QString &label, QWidget *control);   // with a buddy label

QWidget *hairline(Qt::Orientation orientation = Qt::Horizontal);
// Without frame; scrolls up and down only. It takes all the height that it gets, or no more than its content
// needs.
enum class ScrollAreaHeight { Any, OfContent };
QScrollArea *scrollArea(QWidget *content, ScrollAreaHeight height = ScrollAreaHeight::Any);

// Makes Tab follow the layouts, whatever the order in which the controls were made. Hosts and sheets call it.
void orderTabsByLayout(QWidget *window);

// A rounded surface in the colour of fields. Tables lie in one with a padding of 4.
class Card : public QWidget
{
public:
    explicit Card(int padding = 16, QWidget *parent = nullptr);
    QVBoxLayout *body() const;

protected:
    void paintEvent(QPaintEvent *event) override;
};

// A bold heading over a card, with the buttons of a list at the heading's right.
class Group : public QWidget
{
public:
    explicit Group(const QString &heading, int padding = 16, QWidget *parent = nullptr);
    QVBoxLayout *body() const { return card_->body(); }
    Label *heading() const { return heading_; }
    void setDetail(const QString &text);   // secondary, behind the heading
    void addButton(QWidget *button);

private:
    Label *heading_;
    Label *detail_;
    QHBoxLayout *head_;
    Card *card_;
};

// A row of controls with a hairline below it, for the top of a window. Where it is too narrow for them, the
// buttons with icons show only those.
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
    std::vector<QToolButton *> withoutTexts_;
    int widthWithTexts_ = 0;   // while they are not shown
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
