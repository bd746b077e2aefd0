/*
 * Checks one conversion with the ID Tag Processing effect: the guest moves from the title to a
 * second artist field, the comment goes, a cover comes in and is exported, and checksums of the
 * audio are stored.
 */
#include "support/worker_folder.h"

TEST(IDTagProcessing, ChangesTheTagsOfTheOutput)
{
    const WorkerFolder folder;
    folder.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 3 pinknoise; convert rose: cover.png;"
               "flac -s --tag=title='Song (feat. B) [Live]' --tag=artist=A --tag=comment=c in.wav");
    EXPECT_EQ(folder.Convert(
                  "in.flac", "FLAC",
                  "'-dspeffect1=ID Tag Processing=-mulartfromtitle -delsingle0=comment -importart=cover.png"
                  " -exportart={qt}[title].jpg{qt} -crcemb=crc -md5emb=md5'",
                  "out/copy.flac"),
              "");
    const std::string samples =
        "flac -s -d -c --force-raw-format --endian=little --sign=signed out/copy.flac";
    // The last eight bytes of gzip's output are the CRC-32 and the length, of which od reads the
    // first four.
    EXPECT_EQ(folder.Run("metaflac --export-tags-to=- out/copy.flac | LC_ALL=C sort"),
              folder.Run("printf 'Artist=A\\nArtist=B\\nTitle=Song [Live]\\ncrc=%s\\nmd5=%s\\n' $(" +
                         samples + " | gzip -c | tail -c8 | od -An -tx4 -N4 | tr a-f A-F) $(" + samples +
                         " | md5sum | cut -c1-32 | tr a-f A-F)"));
    EXPECT_EQ(folder.Run("metaflac --export-picture-to=- out/copy.flac | cmp - cover.png; LC_ALL=C ls out"),
              "Song [Live].jpg\ncopy.flac\n");
}
