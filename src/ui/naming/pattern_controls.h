#pragma once

#include <QComboBox>
#include <QPlainTextEdit>

// Controls that show naming patterns with their variables and functions in colour.

// A drop-down list of patterns. Items that are added in any other way stay plain.
class PatternComboBox : public QComboBox
{
public:
    explicit PatternComboBox(const char *name, QWidget *parent = nullptr);
    void addPattern(const QString &pattern, const QString &folder = {});   // the folder is shown in front

protected:
    void paintEvent(QPaintEvent *event) override;
};

// A field for one pattern, which wraps over so many lines. Return and Tab are left to the window.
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
