#pragma once

#include <QMimeData>
#include <QPlainTextEdit>

// A field for several lines of text. Use it instead of QPlainTextEdit, which in Qt 6.4 crashes when the user
// pastes from an empty clipboard, and text() instead of toPlainText(), which changes no-break spaces.
class TextEdit : public QPlainTextEdit
{
public:
    using QPlainTextEdit::QPlainTextEdit;

    QString text() const { return document()->toRawText().replace(QChar::ParagraphSeparator, '\n'); }

protected:
    void insertFromMimeData(const QMimeData *source) override
    {
        if (!source->hasText())
            return;
        insertPlainText(source->text());
        ensureCursorVisible();
    }
};
