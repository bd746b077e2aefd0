#pragma once

#include "ui/toolkit/options_window.h"

class QButtonGroup;
class TextEdit;

// Settings for automatic completion, and the lists of fields and genres that tag editors offer.
class ZKTConfigPanelTagging : public QXPanelCommit
{
    Q_OBJECT

public:
    ZKTConfigPanelTagging();
    void panelCommit() override;

private:
    QWidget *makeTypingGroup();

    QButtonGroup *typingMode_;
    TextEdit *fields_, *genres_;
    QString storedFields_, storedGenres_;
};
