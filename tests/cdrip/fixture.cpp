/*
 * Runs rips against simulated drives and gives their results as text and raw bytes that tests can
 * compare. A disc must be inserted before a Ripper is created, because the constructor reads it.
 * Start hands the tracks to the rip thread, and Finish waits for that thread and then looks at the
 * flag that its callback has set. The settings of RipTest reach the rip because both use the
 * profile "Test".
 */
#include "cdrip/fixture.h"

#include "core/application.h"

// The source is repeated before each line of an entry, so a test can search for "Track 2: text" in
// any of them.
static std::string ListLines(const std::vector<STErrorInfo> &entries)
{
    XStr text;
    for (const STErrorInfo &entry : entries)
        for (const XStr &line : entry.Lines)
            text += entry.Source + L": " + line + L"\n";
    return text.ToUTF8();
}

static CDDATrackList::Pointer ReadDiscIn(int drive)
{
    CDDATrackList::Pointer disc = CDDATrackList::initWithDrive(CDDADrive(SimulatedDrives::Name(drive)));
    if (!disc)
        throw std::runtime_error("The disc can't be read.");
    disc->fillTrackTechnical();
    disc->checkIfInCV();
    return disc;
}

Ripper::Ripper(int drive, const std::string &folder) : Disc(ReadDiscIn(drive))
{
    Status._activeProfile = L"Test";
    Thread.OnFinished = [this](bool aborted) { aborted_ = aborted; };
    // The number is appended directly, so the folder must end with a slash.
    for (STCDTrack *track : Disc->trackRecords())
        track->lstTrackEncoders = {
            {PathFromOS(folder + std::to_string(track->TrackNumber) + ".flac"), L"FLAC"}};
}

void Ripper::Start()
{
    for (const auto &track : Disc->tracks()) {
        track->theTrack.Status = track->checked ? Queued : Idle;
        // This happens here and not in the constructor, so that outputs and names which a test has
        // changed since are included.
        for (STTrackEncoder &output : track->theTrack.lstTrackEncoders)
            output.Replaceable.Add(output.OutputName);
    }
    Thread.Rip(Disc->driveName(), Disc->trackRecords(), Disc->discRecord(), Status);
}

bool Ripper::Finish()
{
    // The flag is final only when the thread has ended.
    Thread.Join();
    return !aborted_;
}

std::vector<TrackStatus> Ripper::Statuses() const
{
    std::vector<TrackStatus> statuses;
    for (const STCDTrack *track : Disc->trackRecords())
        statuses.push_back(track->Status);
    return statuses;
}

std::string Ripper::Errors() const
{
    return ListLines(Status.GetErrors());
}

std::string Ripper::Information() const
{
    return ListLines(Status.GetInformation());
}

RipTest::RipTest()
{
    SetAppFolder(L"Qxripper", true);
}

void RipTest::SetProfile(const wchar_t *name, uint32_t value)
{
    XRegistry::SetDWORD(value, name, SettingsHive, GetRipperProfileKey(L"Test").c_str());
}

void RipTest::SetProfile(const wchar_t *name, const XStr &value)
{
    XRegistry::SetString(value, name, SettingsHive, GetRipperProfileKey(L"Test").c_str());
}

void RipTest::SetDrive(const wchar_t *name, uint32_t value)
{
    XRegistry::SetDWORD(value, name, SettingsHive,
                        CDDADrive(SimulatedDrives::Name(0)).registryPath().c_str());
}

CDDATrackList::Pointer RipTest::ReadDisc()
{
    return ReadDiscIn(0);
}

void RipTest::Insert(const std::string &driveOptions)
{
    drives.Attach(0, driveOptions);
    drives.Insert(0, disc);
}

XMem RipTest::Decode(const std::string &name) const
{
    // The result is bare samples in the byte order of the simulated disc. It lies beside the
    // folder "out", so List doesn't show it.
    folder.Run("flac -s -d -f --force-raw-format --endian=little --sign=signed -o decoded 'out/" + name +
               "'");
    return folder.Read("decoded");
}

std::string RipTest::ReadLog() const
{
    // The carriage returns are removed so that tests can write line ends as \n.
    return folder.Run("iconv -f UTF-16 -t UTF-8 'out/Secure Ripping Log.txt' | tr -d '\\r'");
}
