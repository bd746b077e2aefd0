#pragma once

#include "tags/tag.h"

#include <QWidget>

class QLineEdit;
class QPushButton;

// The fields "Artist" and "Album" with a button "Search".
class AlbumSearchBar : public QWidget
{
    Q_OBJECT

public:
    explicit AlbumSearchBar(QWidget *parent = nullptr);

    void setFromTag(const NTag &tag);
    XStr artist() const;
    XStr album() const;
    bool isEmpty() const { return artist().IsEmpty() && album().IsEmpty(); }
    bool isEdited() const;   // by the user, since setFromTag()

Q_SIGNALS:
    void searchRequested();   // by the button, or Return in a field; never while both fields are empty

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    QLineEdit *artist_;
    QLineEdit *album_;
    QPushButton *search_;
};
