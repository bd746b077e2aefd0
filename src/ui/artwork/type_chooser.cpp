/*
 * Lets the user pick a type for a new picture from those still unused. pickAlbumArtType prepares
 * the chooser, runs it as a sheet and passes on the selected text if the result is 1. The list
 * must be filled before an entry is selected, as filling it clears the selection.
 */
#include "ui/artwork/type_chooser.h"

#include "artwork/tag_artwork.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"

#include <QComboBox>

#include <algorithm>

ZKTChooseArtworkType::ZKTChooseArtworkType() : Sheet("Add Artwork"), types_(new QComboBox)
{
    types_->setObjectName("type");
    // Makes room for the full list of types, so it opens without scrolling.
    types_->setMaxVisibleItems(static_cast<int>(artworkTypes().size()));
    QFormLayout *form = formLayout();
    addRow(form, "Picture &type", types_);
    body()->addLayout(form);
    addCancelButton();
    addAcceptButton();
    setPreferredSize(380);
}

void ZKTChooseArtworkType::setAvailableTypes(const XStrList &types)
{
    types_->clear();
    types_->addItems(toQ(types));
}

void ZKTChooseArtworkType::setSelectedEntry(const XStr &type)
{
    types_->setCurrentText(toQ(type));
}

XStr ZKTChooseArtworkType::selectedEntry() const
{
    return toX(types_->currentText());
}

void pickAlbumArtType(QWidget *parent, const ArtworkList &existing, const XStrList &replacing,
                      std::function<void(const XStr &type)> chosen)
{
    const XStrList types = unusedArtworkTypes(existing);
    if (types.IsEmpty())
        return tell(parent, "Cannot add more album artwork, please remove something first.");
    auto *chooser = new ZKTChooseArtworkType;
    chooser->setAvailableTypes(types);
    // Finds the first type that replaces nothing. With types A, B, C and A, B in `replacing`, this
    // is C. If there is none, the first entry stays selected.
    const auto harmless =
        std::ranges::find_if_not(types, [&](const XStr &type) { return replacing.Find(type); });
    if (harmless != types.end())
        chooser->setSelectedEntry(*harmless);
    // The front cover is missing from the unused types only if a picture has it already.
    if (!types.Find(FrontCoverType))
        chooser->body()->addWidget(
            noteLabel("There is a front cover already. To replace it, remove it first."));
    runSheet(chooser, parent, [chooser, chosen = std::move(chosen)](int result) {
        if (result == 1)
            chosen(chooser->selectedEntry());
    });
}
