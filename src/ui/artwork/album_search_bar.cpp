/*
 * Lets the user enter an artist and an album, and emits searchRequested when the button is
 * clicked. Return in a field takes the same path through the button, whose enabled state follows
 * the text, so an empty search can't be requested either way.
 */
#include "ui/artwork/album_search_bar.h"

#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QKeyEvent>
#include <QLineEdit>

AlbumSearchBar::AlbumSearchBar(QWidget *parent)
    : QWidget(parent), artist_(new QLineEdit), album_(new QLineEdit),
      search_(pushButton("search", "&Search", "search"))
{
    QHBoxLayout *row = rowLayout(this);
    for (const auto &[field, name, label] :
         {std::tuple(artist_, "artist", "&Artist"), {album_, "album", "Al&bum"}}) {
        field->setObjectName(name);
        row->addWidget(buddyLabel(label, field));
        row->addWidget(field, 1);
        row->addSpacing(scaled(Metrics::gap));
        // textChanged is also emitted for setText, so setFromTag updates the button too.
        connect(field, &QLineEdit::textChanged, this, [this] { search_->setEnabled(!isEmpty()); });
    }
    row->addWidget(search_);
    search_->setAutoDefault(false);
    search_->setEnabled(false);
    connect(search_, &QPushButton::clicked, this, &AlbumSearchBar::searchRequested);
    setFocusProxy(artist_);
}

void AlbumSearchBar::setFromTag(const NTag &tag)
{
    XStr artist = tag.GetFirstValue(tag.GetValue(L"Album Artist").IsEmpty() ? L"Artist" : L"Album Artist");
    // The suffix has 5 characters: "Beatles, The" is cut to "Beatles" and becomes "The Beatles".
    if (artist.EndsWith(L", The"))   // as the ripper's rules write it, but not the web services
        artist = L"The " + artist.Left(artist.Length() - 5);
    artist_->setText(toQ(artist));
    album_->setText(toQ(tag.GetFirstValue(L"Album")));
}

XStr AlbumSearchBar::artist() const
{
    return toX(artist_->text().trimmed());
}

XStr AlbumSearchBar::album() const
{
    return toX(album_->text().trimmed());
}

bool AlbumSearchBar::isEdited() const
{
    // QLineEdit clears this flag in setText and sets it when the user types, so filling the fields
    // from a tag doesn't count as an edit.
    return artist_->isModified() || album_->isModified();
}

// Handles Return here, so that it doesn't press the window's default button.
void AlbumSearchBar::keyPressEvent(QKeyEvent *event)
{
    // click() does nothing while the button is disabled. With both fields empty, the key is thus
    // consumed without a search.
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        search_->click();
    else
        QWidget::keyPressEvent(event);
}
