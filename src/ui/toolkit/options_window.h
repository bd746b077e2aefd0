#pragma once

#include "core/json.h"
#include "ui/toolkit/sheets.h"

#include <optional>

class QListWidget;
class QStackedWidget;

// A page of settings that holds the user's edits until its window commits them. Its layout has no margins.
class QXPanelCommit : public QWidget
{
    Q_OBJECT

public:
    using QWidget::QWidget;
    // Returns false after telling the user what is wrong with an edit. The window then stays open.
    virtual bool panelValidate() { return true; }
    // Writes the values into the settings transaction that is open on this thread, where it reads the
    // settings as they were when the page was opened. It is also called then: what an unedited page writes is
    // not stored, since another window may have changed it meanwhile.
    virtual void panelCommit() = 0;
};

// Shows pages of settings beside a list of their names. Add the footer's buttons as for any sheet. Accepting
// commits every page that was opened, in one transaction; if that fails, the window stays open and shows a
// message.
class OptionsWindow : public Sheet
{
    Q_OBJECT

public:
    explicit OptionsWindow(const QString &title);

    // Adds a page, which is created when it is first shown. Returns its index.
    int addPage(const QString &name, const QString &iconName, std::function<QXPanelCommit *()> make);
    void showPage(int index);
    int currentPage() const;
    QXPanelCommit *page(int index) const;   // null until it has been shown
    void setPageEnabled(int index, bool enabled);

    bool validate();   // the pages that were opened
    bool commit();
    void accept() override;
    // For windows that save however they are closed. If that fails, the window stays open and shows why. If
    // nothing was typed until the next call, that closes it without saving. If its parent is closed already,
    // so is the window.
    void acceptOrDiscard();
    void setVisible(bool visible) override;

Q_SIGNALS:
    void pageShown(int index);

private:
    struct Page {
        std::function<QXPanelCommit *()> make;
        QXPanelCommit *widget = nullptr;
        QWidget *frame = nullptr;
        // As the page writes them without edits, and later with those that are stored.
        std::shared_ptr<const XJSON::AnyType> knownSettings = {};
    };
    void openPage(int index);
    static std::shared_ptr<const XJSON::AnyType> collectSettings(const Page &page);

    QListWidget *pageList_;
    QStackedWidget *stack_;
    std::vector<Page> pages_;
    std::optional<QStringList> refusedTexts_;   // those in the fields when acceptOrDiscard failed to save
};
