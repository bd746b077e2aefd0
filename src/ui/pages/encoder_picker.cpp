/*
 * Fills a combo box with encoders and reports a newly selected one. allowOnly() and suppress()
 * both start from the full list and end in setEncoders(), so a later call replaces an earlier
 * filter instead of adding to it. chosen_ holds the encoder that was last reported or set, which
 * lets the signal handler tell a real change from a repeated one.
 */
#include "ui/pages/encoder_picker.h"

#include "ui/models/text.h"
#include "ui/pages/logos.h"
#include "ui/toolkit/theme.h"

#include <QAbstractItemView>

QXEncoderPicker::QXEncoderPicker(QWidget *parent) : CommandComboBox(parent)
{
    setObjectName("encoder");
    setAccessibleName("Encoder");
    setMaxVisibleItems(40);
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    setMinimumContentsLength(9);
    setIconSize(QSize(scaled(Metrics::iconSize), scaled(Metrics::iconSize)));
    setEncoders(QXEncoderDesc::listEncoders());
    connect(this, &QComboBox::currentIndexChanged, this, [this] {
        // encoder() is null when nothing is selected; chosen_ then keeps its value and nothing is
        // emitted.
        if (encoder() && std::exchange(chosen_, encoder()) != encoder())
            Q_EMIT encoderChosen(chosen_);
    });
}

void QXEncoderPicker::setEncoders(QXEncoderDesc::List encoders, const XStrList &inputExtensions)
{
    std::erase_if(encoders, [&](const QXEncoderDesc *encoder) {
        return encoder->isSpecialPurpose && !encoder->acceptsInputExtensions(inputExtensions);
    });
    // Refilling the list moves the current index, which must not look like a choice by the user.
    const QSignalBlocker blocker(this);
    const QXEncoderDesc *const before = chosen_;
    clear();
    for (const QXEncoderDesc::List &group : QXEncoderDesc::groupEncoders(encoders)) {
        if (count() > 0 && !group.empty())
            insertSeparator(count());
        for (const QXEncoderDesc *encoder : group)
            addItem(codecLogo(encoder->name), toQ(encoder->name));
    }
    view()->setMinimumWidth(view()->sizeHintForColumn(0) + scaled(Metrics::groupGap));
    chosen_ = encoder();
    // If the former encoder was filtered out, the first item stays selected. No signal tells of
    // this, so a caller has to ask encoder().
    if (before)
        setEncoder(before->name);
}

void QXEncoderPicker::allowOnly(const XStrList &names)
{
    QXEncoderDesc::List encoders = QXEncoderDesc::listEncoders();
    std::erase_if(encoders, [&](const QXEncoderDesc *encoder) {
        // An empty list of names allows all encoders.
        return !names.IsEmpty() && !names.Find(encoder->name);
    });
    setEncoders(encoders);
}

void QXEncoderPicker::suppress(const XStrList &names)
{
    QXEncoderDesc::List encoders = QXEncoderDesc::listEncoders();
    std::erase_if(encoders, [&](const QXEncoderDesc *encoder) { return names.Find(encoder->name); });
    setEncoders(encoders);
}

void QXEncoderPicker::setProminent()
{
    QFont large = boldFont();
    large.setPointSizeF(large.pointSizeF() * 1.15);
    setFont(large);
    setIconSize(QSize(scaled(28), scaled(28)));
    setMinimumSize(scaled(320), scaled(40));
    view()->setIconSize(QSize(scaled(20), scaled(20)));
}

// Sets the normal font for the items, since Qt would use the large one of the closed list.
void QXEncoderPicker::showPopup()
{
    QFont usual;
    // The weight and size must be set explicitly, since Qt takes attributes that are not set in an
    // item's font from the view's font.
    usual.setBold(false);
    usual.setPointSizeF(QFontInfo(usual).pointSizeF());
    for (int item = 0; item < count() && font().bold(); ++item)
        setItemData(item, usual, Qt::FontRole);
    QComboBox::showPopup();
}

const QXEncoderDesc *QXEncoderPicker::encoder() const
{
    return QXEncoderDesc::findEncoder(toX(currentText()));
}

bool QXEncoderPicker::setEncoder(std::wstring_view name)
{
    const int index = name.empty() ? -1 : findText(toQ(name));
    if (index < 0)
        return false;
    const QSignalBlocker blocker(this);
    setCurrentIndex(index);
    chosen_ = encoder();
    return true;
}
