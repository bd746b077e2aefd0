/*
 * Builds the codec page: the options at the top, and below them a group for each list of codecs
 * that isn't empty. The constructor returns before the lists are known. They are gathered in the
 * background and inserted when they arrive, so the page must be complete without them.
 */
#include "ui/panels/codec_settings.h"

#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/pages/codec_options.h"
#include "ui/pages/logos.h"
#include "ui/panels/codec_list.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

static QLayout *codecRow(const InstalledCodec &codec)
{
    auto *title = new Label(toQ(codec.title));
    Label *extensions = noteLabel(toQ(codec.extensions)), *version = noteLabel(toQ(codec.version));
    title->setWordWrap(true);
    version->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    QVBoxLayout *texts = columnLayout(nullptr, 0, 0);
    texts->addWidget(title);
    texts->addWidget(extensions);
    // A hidden label takes no room in the layout, so the title is centred beside the logo.
    if (codec.extensions.IsEmpty())
        extensions->hide();

    QHBoxLayout *row = rowLayout(nullptr, 0, 12);
    row->addWidget(new IconLabel(codecLogo(codec.name), 32));
    row->addLayout(texts, 2);
    row->addWidget(version, 1);
    return row;
}

static void addCodecs(QVBoxLayout *layout, const QString &title, const std::vector<InstalledCodec> &codecs)
{
    if (codecs.empty())
        return;
    auto *group = new Group(title);
    group->setObjectName(title);
    for (const InstalledCodec &codec : codecs)
        group->body()->addLayout(codecRow(codec));
    // The last item is the stretch, and groups go in front of it. With the options and the stretch
    // the count is 2, so the first group gets index 1 and the next one index 2.
    layout->insertWidget(layout->count() - 1, group);
}

ZKTConfigPanelCodecs::ZKTConfigPanelCodecs(CodecPanelParts parts)
    : options_(new ZKTCodecOptions({parts.showTaggingOptions, parts.showDecodingOptions, parts.showEncoders}))
{
    QVBoxLayout *layout = columnLayout(this, 0, Metrics::groupGap);
    layout->addWidget(options_);
    layout->addStretch(1);
    if (!parts.showCodecList)
        return;
    // Runs in the background, since some encoders start their helper program to read its version.
    runInBackground(this, [layout, parts] {
        using Codecs = std::vector<InstalledCodec>;
        // The captures are evaluated in the background, while the body, which creates widgets,
        // runs afterwards.
        return [layout, encoders = parts.showEncoders ? listInstalledEncoders() : Codecs(),
                decoders = parts.showDecodingOptions ? listInstalledDecoders() : Codecs()] {
            addCodecs(layout, "Installed Encoders", encoders);
            addCodecs(layout, "Installed Decoders", decoders);
        };
    });
}

void ZKTConfigPanelCodecs::panelCommit()
{
    if (!options_->panelCommit())
        tell(this, "The settings could not be saved.");
}
