#include "ui/naming/file_name_check.h"

#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/naming/existing_files_dialog.h"

#include <utility>

ZKTCheckingFilenamesProgress::ZKTCheckingFilenamesProgress(std::vector<SourceToConvert> sources,
                                                           std::vector<ZKTMultiEncEntry> encoders,
                                                           std::function<void(CheckedFileNames)> done)
    : sources_(std::move(sources)), encoders_(std::move(encoders)), done_(std::move(done))
{
    setMessage("Checking file names...");
}

void ZKTCheckingFilenamesProgress::panelDidBecomeVisible()
{
    worker_.start([this, post = MainThreadPoster(this)] {
        post([this, state = std::make_shared<ZKTCheckFilenamesState>(CheckFileNames(sources_, encoders_))] {
            if (done_)
                std::exchange(done_, {})(state);
        });
    });
}

void ZKTCheckingFilenamesProgress::panelWillClose()
{
    done_ = {};
    worker_.abort();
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
