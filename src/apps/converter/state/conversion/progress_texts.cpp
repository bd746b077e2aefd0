/*
 * Puts the counters of a conversion into English sentences, for the progress panel while it runs
 * and for messages and links at its end. The functions keep no state, so each text depends on the
 * arguments alone. Where a run had no songs to convert, the panel and the completion message share
 * one text about what was written besides. Parts of a sentence appear only if their counter is not
 * zero.
 */
#include "apps/converter/state/conversion/progress_texts.h"

#include "ui/models/formatters.h"
#include "ui/models/text.h"

QString nothingConvertedText(int64_t writtenAtEnd)
{
    QStringList written;
    if (writtenAtEnd & BatchOutput::Playlist)
        written << "the playlist was written";
    // Covers take precedence: if both bits are set, the other files are not mentioned.
    if (writtenAtEnd & BatchOutput::Covers)
        written << "covers were copied";
    else if (writtenAtEnd & BatchOutput::OtherFiles)
        written << "other files were copied";
    if (writtenAtEnd & BatchOutput::ReplayGain)
        written << "ReplayGain was added";
    // For example, the bits for the playlist and ReplayGain give "No songs had to be converted,
    // but the playlist was written and ReplayGain was added". There is no full stop, because
    // completionText adds its own.
    return "No songs had to be converted" + (written.isEmpty() ? "" : ", but " + written.join(" and "));
}

static QString mainText(const ConversionRun::Progress &progress, bool isPaused)
{
    // Comes before everything else, so this stage shows neither counts nor a pause.
    if (progress.CurrentStage == ConversionRun::Stage::Finishing)
        return "Finalizing conversion...";
    const auto files = static_cast<int64_t>(progress.Files), copies = static_cast<int64_t>(progress.Copies);
    // The second condition matters for a run with 0 files, where 0 copies would otherwise count as
    // "only copies".
    const bool onlyCopies = copies == files && copies > 0;
    const QString encoders =
        progress.EncoderNames.IsEmpty() || onlyCopies
            ? ""
            : (progress.WritesFiles ? " to " : " with ") + toQ(progress.EncoderNames.Join(L", "));
    if (progress.CurrentStage == ConversionRun::Stage::Done) {
        if (files == 0)
            return nothingConvertedText(progress.WrittenAtEnd);
        // Files includes the copies. With 10 files, 3 of them copies, this says "Converted 7
        // files", then the encoders, then "copied 3 files".
        const QString copied = formatCount(copies, "file");
        return onlyCopies ? "Copied " + copied
                          : (progress.WritesFiles ? "Converted " : "Processed ") +
                                formatCount(files - copies, "file") + encoders +
                                (copies ? ", copied " + copied : "");
    }
    // Names the file in progress, hence + 1: after 2 of 10 files it is "3 out of 10 files". The
    // minimum keeps the text at 10 when all 10 are done but the stage has not changed yet.
    const QString count =
        files == 1
            ? "1 file"
            : QString("%1 out of %2 files").arg(std::min(progress.FilesDone + 1, progress.Files)).arg(files);
    const QString action = onlyCopies ? "Copying " : progress.WritesFiles ? "Converting " : "Processing ";
    return (isPaused ? "Paused while " + action.toLower() : action) + count + encoders;
}

ProgressTexts::ProgressTexts(const ConversionRun::Progress &progress, int64_t elapsedMs, int64_t pausedMs,
                             bool isPaused)
    : main(mainText(progress, isPaused))
{
    const QString time = formatTimeSeconds(elapsedMs / 1000);
    // The shown elapsed time includes pauses, but the estimates below use this working time, since
    // a pause says nothing about the speed.
    const auto milliseconds = static_cast<double>(elapsedMs - pausedMs);
    elapsed = progress.CurrentStage == ConversionRun::Stage::Done ? "Finished in " + time : time + " elapsed";
    // Projects the total from the part that is done: a ratio of 0.25 after 60,000 ms gives 240,000
    // ms in total, so 180,000 ms are left. A ratio of 0 must not become a divisor. With less than
    // a second to go, or during a pause, the text stays empty.
    if (const double leftMs = progress.Ratio > 0 ? milliseconds / progress.Ratio - milliseconds : 0;
        leftMs >= 1000 && !isPaused)
        left = formatTimeSeconds(static_cast<int64_t>(leftMs / 1000)) + " left";
    // Length of finished audio per working time: 600,000 ms of audio in 20,000 ms is "30.0x
    // encoding speed".
    if (milliseconds > 0 && progress.LengthDoneMs > 0)
        speed = QString::number(static_cast<double>(progress.LengthDoneMs) / milliseconds, 'f', 1) +
                "x encoding speed";
}

QString formatTimeSeconds(int64_t seconds)
{
    QStringList parts;
    if (seconds >= 60)
        parts << formatCount(seconds / 60, "minute");
    // Seconds are left out after full minutes, so 120 is "2 minutes", but 0 still gives "0
    // seconds" instead of an empty text.
    if (seconds % 60 != 0 || parts.isEmpty())
        parts << formatCount(seconds % 60, "second");
    return parts.join(' ');
}

QString conversionCountText(size_t files, size_t failedFiles, size_t incompleteFiles, bool writesFiles,
                            size_t unsafeFiles)
{
    // The counts are unsigned, so more failures than files would wrap around to a huge number
    // without the minimum.
    const size_t converted = files - std::min(failedFiles, files);
    QString text =
        formatCount(static_cast<int64_t>(files), "file") + (writesFiles ? " converted" : " processed");
    // 10 files with 3 failures become "7 of 10 files converted".
    if (failedFiles)
        text = QString::number(converted) + " of " + text;
    // If one file was converted, "of them" and a number would read oddly, so the number is
    // dropped.
    if (incompleteFiles)
        text += converted == 1 ? ", but incomplete" : QString(", %1 of them incomplete").arg(incompleteFiles);
    if (unsafeFiles)
        text += "; " + formatCount(static_cast<int64_t>(unsafeFiles), "other file") + " may be incomplete";
    return text;
}

static QString lostContentsText(size_t files, size_t covers)
{
    // One line serves both counters, and files take precedence: covers are mentioned only if no
    // file lacks anything. The caller makes sure that at least one of the two is above zero.
    if (files == 0)
        return covers == 1
                   ? "The cover of 1 album stays behind. The conversion log says how to copy it."
                   : QString("The covers of %1 albums stay behind. The conversion log says how to copy them.")
                         .arg(covers);
    return (files == 1 ? "1 file lacks something that its source has."
                       : QString("%1 files lack something that their sources have.").arg(files)) +
           " The conversion log lists it.";
}

QString notesText(const ConversionNotes &notes)
{
    const auto countOf = [](size_t count, const char *noun) {
        return formatCount(static_cast<int64_t>(count), noun);
    };
    QStringList lines;
    if (notes.lossyFiles + notes.leftCovers > 0)
        lines << lostContentsText(notes.lossyFiles, notes.leftCovers);
    if (notes.quietFiles > 0)
        lines << countOf(notes.quietFiles, "file") +
                     " stayed quieter than the target, to avoid clipping. The log says by how much. With a "
                     "lower target, all can be equally loud.";
    if (notes.distortedFiles > 0)
        lines << countOf(notes.distortedFiles, "file") +
                     " became too loud, so the loudest moments are distorted. The conversion "
                     "log says what to do.";
    if (notes.songsWithoutGain > 0)
        lines << countOf(notes.songsWithoutGain, "song") +
                     " got no ReplayGain, since the tags name no album. The conversion log lists them.";
    if (notes.lostGains > 0)
        lines << "Songs without the ReplayGain that their old files had: " +
                     QString::number(notes.lostGains) + ". The task [ReplayGain] adds it again.";
    // Joining an empty list gives an empty string, by which the caller knows that there is nothing
    // to mention.
    return lines.join('\n');
}

QString remarksText(size_t keptByRules, size_t inOtherFormats, size_t playlistsLeftOut)
{
    QStringList notes;
    // In these remarks the number follows a colon, so the same sentence fits one song as well as
    // many.
    if (keptByRules > 0)
        notes << QString("Existing songs left as they are: %1. To make them again, for example with other "
                         "settings, remove the effect \"Conditional Encoding\" for one run.")
                     .arg(keptByRules);
    if (inOtherFormats > 0)
        notes << QString("Songs that are also there in another format: %1. Players may show them twice.")
                     .arg(inOtherFormats);
    if (playlistsLeftOut > 0)
        notes << QString("Playlists that were left out: %1. To take one along, drop it alone on the Music "
                         "Converter's tile, choose the same format and output location, add the effect "
                         "\"Playlist Writer\", and type the playlist's name there.")
                     .arg(playlistsLeftOut);
    return notes.join('\n');
}

QString completionText(size_t files, size_t filesWithErrors, size_t filesWithoutDisk, int64_t writtenAtEnd)
{
    if (files == 0)
        return nothingConvertedText(writtenAtEnd) + ".";
    if (filesWithoutDisk) {
        // Files without a disk are among those with errors, so they are subtracted: 4 errors, 3 of
        // them without a disk, leave 1 other error. The minimum prevents an unsigned wraparound if
        // the counts disagree.
        const size_t others = filesWithErrors - std::min(filesWithoutDisk, filesWithErrors);
        return QString("A disk or share was disconnected. Tracks to convert again: %1 of %2.")
                   .arg(filesWithoutDisk)
                   .arg(files) +
               (others ? QString(" Other errors: %1.").arg(others) : "");
    }
    const QString start = "Conversion of " + formatCount(static_cast<int64_t>(files), "track") + " completed";
    return filesWithErrors
               ? start + ", " + formatCount(static_cast<int64_t>(filesWithErrors), "error") + " recorded."
               : start + " successfully.";
}
