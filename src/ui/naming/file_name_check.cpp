#include "ui/naming/file_name_check.h"

#include "ui/models/text.h"
#include "ui/naming/existing_files_dialog.h"

#include <utility>

ZKTCheckingFilenamesProgress::ZKTCheckingFilenamesProgress(std::vector<SourceToConvert> sources,
                                                           std::vector<ZKTMultiEncEntry> encoders,
                                                           std::function<void(CheckedFileNames)> done)
    : sources_(std::make_shared<std::vector<SourceToConvert>>(std::move(sources))),
      encoders_(std::move(encoders)), done_(std::move(done))
{
    setMessage("Checking file names...");
}

void ZKTCheckingFilenamesProgress::panelDidBecomeVisible()
{
    check_.start([this, sources = sources_, encoders = encoders_](const BackgroundTask::Post &post) {
        post([this, state = std::make_shared<ZKTCheckFilenamesState>(CheckFileNames(*sources, encoders))] {
            if (done_)
                std::exchange(done_, {})(state);
        });
    });
}

void ZKTCheckingFilenamesProgress::panelWillClose()
{
    done_ = {};
    check_.cancel();
}

void confirmFileNames(const CheckedFileNames &state, QWidget *parent, std::function<void(bool start)> done)
{
    if (!state->unnamedSources.IsEmpty())
        tell(parent, toQ(state->noNamesMessage), toQ(state->listUnnamedSources()), [done] { done(false); });
    else if (state->alreadyExists.empty())
        done(true);
    else
        runSheet(new ZKTFileAlreadyExistsDialog(state), parent,
                 [done](int result) { done(result == QDialog::Accepted); });
}
