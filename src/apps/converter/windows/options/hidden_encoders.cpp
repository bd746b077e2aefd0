/*
 * Lists the encoders with a check mark on each hidden one, and stores the names of the checked
 * ones when the sheet is accepted. The model encoders_ connects the two steps: the constructor
 * fills it, the table edits it and accept() reads it.
 */
#include "apps/converter/windows/options/hidden_encoders.h"

#include "apps/converter/windows/check_list_view.h"
#include "core/files/files.h"
#include "engine/queries/encoder_descriptor.h"
#include "ui/models/text.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

QXOptionsHiddenEncoders::QXOptionsHiddenEncoders() : Sheet("Hidden Encoders")
{
    const XStrList hidden = QXEncoderDesc::hiddenEncoderNames();
    std::vector<ValueListModel::Entry> entries;
    // The hidden encoders must be listed too, or nobody could uncheck them again.
    for (const QXEncoderDesc *encoder : QXEncoderDesc::listEncoders_includeHidden())
        entries.push_back({encoder->name, toQ(encoder->name), hidden.Find(encoder->name)});
    // Natural order compares numbers by value, so that a name with 2 comes before the same name
    // with 10.
    std::ranges::sort(entries,
                      [](const auto &a, const auto &b) { return compareNaturally(a.name, b.name) < 0; });
    encoders_.setEntries(std::move(entries));

    auto *const table = new CheckListView("encoders", "Encoders to hide", encoders_,
                                          CheckListView::SelectionCommands::CheckAndUncheck);
    table->spaceFlipsEachRow = true;
    auto *const list = new Group("Hide the Checked Encoders", 4);
    table->setMinimumSize(scaled(280), scaled(160));
    list->body()->addWidget(table);
    body()->addWidget(list, 1);
    addCancelButton();
    addAcceptButton();
    setPreferredSize(380, 520);
}

void QXOptionsHiddenEncoders::accept()
{
    XStrList names;
    for (const XStr &name : encoders_.keys(true))
        names.Add(name);
    // If saving fails, the sheet stays open with the check marks as they are, so the user can try
    // again or cancel.
    if (QXEncoderDesc::setHiddenEncoderNames(names))
        Sheet::accept();
    else
        tell(this, "The settings could not be saved.", toQ(GetLastErrorText()));
}
