/*
 * Fills the list from the configuration and turns a choice into a signal, recognising items by
 * their titles, which must therefore be unique.
 */
#include "apps/converter/windows/conversion/profile_picker.h"

#include "ui/models/text.h"
#include "ui/pages/logos.h"

ProfilePicker::ProfilePicker(const ZKTConfig &config, XStrList inputExtensions)
    : config_(config), inputExtensions_(std::move(inputExtensions))
{
    setObjectName("encoder");
    setProminent();
    refresh();
    // This signal is emitted only for choices of the user, so selecting an item in refresh()
    // doesn't cause a profile change.
    connect(this, &QComboBox::activated, this, &ProfilePicker::onActivated);
}

void ProfilePicker::refresh()
{
    const ZKTProfile &active = *config_.activeProfile();
    setEncoders(QXEncoderDesc::listEncoders(active.isUserProfile() ? nullptr : active.output.encoderDesc()),
                inputExtensions_);

    if (config_.allowUserProfiles()) {
        insertSeparator(count());
        addCommand(toQ(CreateTitle));
        addCommand(toQ(DeleteTitle));
        if (!config_.userProfiles().empty())
            insertSeparator(count());
        for (const auto &profile : config_.userProfiles())
            addItem(codecLogo(profile->output.encoder), toQ(profile->profileName));
    }
    setCurrentIndex(findText(toQ(active.profileName)));
}

void ProfilePicker::onActivated(int item)
{
    // Choosing the active profile again emits nothing. A command stays selected until the receiver
    // calls refresh().
    const XStr title = toX(itemText(item));
    if (title == CreateTitle)
        Q_EMIT createRequested();
    else if (title == DeleteTitle)
        Q_EMIT deleteRequested();
    else if (title != config_.activeProfileName())
        Q_EMIT profileChosen(title);
}
