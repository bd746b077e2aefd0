#include "apps/converter/windows/conversion/profile_picker.h"

#include "ui/models/text.h"
#include "ui/pages/logos.h"

ProfilePicker::ProfilePicker(const ZKTConfig &config, XStrList inputExtensions)
    : config_(config), inputExtensions_(std::move(inputExtensions))
{
    setObjectName("encoder");
    setProminent();
    refresh();
    connect(this, &QComboBox::activated, this, &ProfilePicker::onActivated);
}

void ProfilePicker::refresh()
{
    // The encoder in use is listed even if the user has hidden it, so that the list shows the actual choice.
    QXEncoderDesc::List encoders = QXEncoderDesc::listEncoders();
    const ZKTProfile &active = *config_.activeProfile();
    if (const QXEncoderDesc *const own = active.output.encoderDesc();
        own && !active.isUserProfile() && std::ranges::find(encoders, own) == encoders.end())
        encoders.push_back(own);
    setEncoders(encoders, inputExtensions_);

    if (config_.allowUserProfiles()) {
        insertSeparator(count());
        addItems({toQ(CreateTitle), toQ(DeleteTitle)});
        if (!config_.userProfiles().empty())
            insertSeparator(count());
        for (const auto &profile : config_.userProfiles())
            addItem(codecLogo(profile->output.encoder), toQ(profile->profileName));
    }
    setCurrentIndex(findText(toQ(active.profileName)));
}

void ProfilePicker::onActivated(int item)
{
    const XStr title = toX(itemText(item));
    if (title == CreateTitle)
        Q_EMIT createRequested();
    else if (title == DeleteTitle)
        Q_EMIT deleteRequested();
    else if (title != config_.activeProfileName())
        Q_EMIT profileChosen(title);
}
