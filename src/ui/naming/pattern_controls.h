#pragma once

#include "core/text/text.h"

#include <QComboBox>
#include <QPlainTextEdit>

// Controls that show the variables and functions of naming patterns in colour.

// Describes a part of the pattern that the user may have misspelt, or returns an empty text. The results are
// what the pattern is for, such as "names".
QString describePatternMistake(const XStr &pattern, const QString &results);

// A drop-down list of patterns. Only items that are added with addPattern are coloured.
class PatternComboBox : public QComboBox
{
public:
    explicit PatternComboBox(const char *name, QWidget *parent = nullptr);
    void addPattern(const QString &pattern, const QString &folder = {});   // shows the folder first

protected:
    void paintEvent(QPaintEvent *event) override;
};

// A field for one pattern, which is wrapped and shows the given number of lines. The window handles Return
// and Tab.
class PatternEdit : public QPlainTextEdit
{
public:
    explicit PatternEdit(const char *name, int lines, QWidget *parent = nullptr);
    QString pattern() const;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void changeEvent(QEvent *event) override;
    void insertFromMimeData(const QMimeData *source) override;

private:
    int lines_;
    class QSyntaxHighlighter *highlighter_;
};
