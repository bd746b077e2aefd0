// Tasks that write tags to the source file itself.

#include "support/folders.h"
#include "support/worker_folder.h"
#include "tasks/filename_pattern.h"

#include <gmock/gmock.h>

using testing::EndsWith;
using testing::HasSubstr;

namespace
{

class TagTasks : public testing::Test
{
protected:
    // The tests derive their files from in.wav, which has no tags, or from in.flac, which has
    // three.
    TagTasks()
    {
        folder_.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 1 pinknoise;"
                    "flac -s --tag=title=Song --tag=artist=A --tag=comment=old in.wav");
    }
    // Keeps only names that begin with A, T, C or G, such as album, title, comment and genre. This
    // leaves out fields like the encoder, which differ between formats and tools.
    std::string Tags(const std::string &file) const
    {
        return folder_.Run("ffprobe -v error -show_entries format_tags " + file +
                           " | grep -i '^TAG:[atcg]' | sort");
    }

    const WorkerFolder folder_;
};

}   // namespace

TEST_F(TagTasks, ApplyRulesInEveryFormat)
{
    for (const std::string file : {"a.flac", "a.mp3", "a.m4a", "a.wv", "a.wav"}) {
        // If ffmpeg refuses the option for ID3 tags, the file is made without it.
        folder_.Run("ffmpeg -v error -i in.flac -write_id3v2 1 " + file + " || ffmpeg -v error -i in.flac " +
                    file);
        const std::string audio = folder_.Hash(file);
        // The date, the mode and the link are what a careless replacement of the file would lose.
        folder_.Run("touch -d 2001-02-03 " + file + "; chmod 640 " + file + "; ln -sf " + file + " link-" +
                    file);
        // The edit goes through the symbolic link. It deletes, adds and changes the case in one
        // run: "Song" becomes "SONG".
        EXPECT_EQ(folder_.Convert("link-" + file, "[ID Tag Update]",
                                  "-preservefiletime -delsingle0=comment -add0=genre=Rock -case=2"),
                  "");
        const std::string tags = Tags(file);
        EXPECT_THAT(tags, testing::AllOf(HasSubstr("=SONG\n"), HasSubstr("=A\n"), HasSubstr("Rock"))) << file;
        EXPECT_THAT(tags, testing::Not(HasSubstr("old"))) << file;
        EXPECT_EQ(folder_.Hash(file), audio);
        // The first 14 characters are the mode, a space and the date. The link must still point to
        // the file and not have become a file of its own.
        EXPECT_EQ(folder_.Run("stat -c '%a %y' " + file + " | cut -c1-14; readlink link-" + file),
                  "640 2001-02-03\n" + file + "\n");
        EXPECT_EQ(folder_.Convert(file, "[ID Tag Update]", "-delall0"), "");
        EXPECT_THAT(Tags(file), testing::Not(HasSubstr("SONG"))) << file;
    }
}

// Frames that no rule names stay unchanged, even if they are never displayed as fields.
TEST_F(TagTasks, ChangeOnlyTheFieldsInTheRules)
{
    // The tag has fields that are easily lost: a genre of two values, comments in two languages,
    // and frames for counters, ratings and private data, which an ordinary list of fields would
    // not show.
    const std::string tags = R"(/usr/bin/python3 - <<'END'
from mutagen.id3 import ID3, Frames as F
tag = ID3()
for frame in (F['TIT2'](text='Song'), F['TDRC'](text='2004-05-12'), F['TCON'](text=['Rock', 'Pop']),
              F['COMM'](lang='eng', text='one'), F['COMM'](lang='deu', text='eins'), F['PCNT'](count=42),
              F['UFID'](owner='id', data=b'123'), F['PRIV'](owner='player', data=b'own'),
              F['POPM'](email='me', rating=196, count=17), F['GEOB'](desc='thing', data=b'data')):
    tag.add(frame)
tag.save('a.mp3')
END
)";
    // Prints one sorted line for each frame, so the order of the frames in the file doesn't matter
    // to the comparison.
    const std::string show = "/usr/bin/python3 -c \"from mutagen.id3 import ID3\n"
                             "print(*sorted(frame.pprint() for frame in ID3('a.mp3').values()), sep='\\n')\"";
    folder_.Run("lame --quiet in.wav a.mp3;" + tags + show + " > before");
    EXPECT_EQ(folder_.Convert("a.mp3", "[ID Tag Update]", "-add0=title=Tune -delsingle0=genre"), "");
    // Only the lines that differ remain. The genre disappears with both values, the title changes,
    // and each other frame has to be as before.
    EXPECT_EQ(folder_.Run(show + " | diff before - | grep '[<>]'"),
              "< TCON=Rock / Pop\n< TIT2=Song\n> TIT2=Tune\n");
}

// After a failure, the file is unchanged, and no temporary files are left.
TEST_F(TagTasks, LeaveTheFileUnchangedOnFailure)
{
    folder_.Run("cp in.flac before");
    // With the signal ignored, a write beyond 20 KiB gives an error that the program can handle.
    // The dash takes the place of the script's name, so that the arguments after it form the
    // command to run.
    const std::string full = "bash -c 'trap \"\" XFSZ; ulimit -f 20; \"$@\"' - ";
    for (const char *command :
         {"'[ID Tag Update]' -add0=lyrics=$(printf %20000s . | tr ' ' x) -delsingle0=artist",
          "'[Tag From Filename]' -naming=[title] -dropidtags"}) {
        EXPECT_THAT(folder_.Run(full +
                                PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=in.flac "
                                               "-outfile=out.IGNORE -convert_to=" +
                                command + " || printf failed"),
                    testing::AllOf(HasSubstr("Error writing new ID Tags"), EndsWith("failed")));
        // A silent cmp and a listing of just the two sources show that the file has its old bytes
        // and no temporary file lies next to it.
        EXPECT_EQ(folder_.Run("cmp in.flac before; ls in*"), "in.flac\nin.wav\n");
    }
    // There is no such file, so the task must fail even without a rule that changes something.
    EXPECT_THAT(folder_.Convert("in.txt", "[ID Tag Update]"), EndsWith("failed"));
    // The script may write the list without a byte order mark.
    folder_.Run("printf 't\\0i\\0t\\0l\\0e\\0=\\0S\\0o\\0n\\0g\\0' > list");
    // The list that the script leaves replaces all fields: the artist and the comment are not in
    // it, so they go.
    EXPECT_EQ(folder_.Convert("in.flac", "[ID Tag Update]", "'-scripttags=cat list >%idtagstxt%'"), "");
    EXPECT_EQ(Tags("in.flac"), "TAG:title=Song\n");
    // This script empties the list and then fails. Its list must be ignored, or the title would be
    // lost.
    EXPECT_THAT(folder_.Convert("in.flac", "[ID Tag Update]", "'-scripttags=echo >%idtagstxt%; exit 1'"),
                EndsWith("failed"));
    EXPECT_THAT(Tags("in.flac"), HasSubstr("=Song\n"));
}

TEST_F(TagTasks, WarnAboutUnsupportedFields)
{
    folder_.Run("ffmpeg -v error -i in.wav a.m4a; ffmpeg -v error -i in.wav -c:a flac a.ogg;"
                "ffmpeg -v error -i in.wav a.mp3");
    // These commands run directly because their warnings are printed although the edit succeeds.
    const std::string edit = PROGRAM_FOLDER
        "/vellumsong-converter -coreconverter -outfile=out.IGNORE '-convert_to=[ID Tag Update]' -infile=";
    // The warning names the track alone, so the tempo given with it was stored.
    EXPECT_THAT(folder_.Run(edit + "a.m4a -add0=track=0 -add1=tempo=120"),
                HasSubstr("cannot hold these fields as given: track\r\n"));
    // These names are read back as other ones.
    EXPECT_THAT(folder_.Run(edit + "in.flac -add0=TRACKNUMBER=3 -add1=DATE=2001 -add2=ALBUMARTIST=A "
                                   "-add3=CATALOGNUMBER=X1 -add4=tempo=120 -add5=TRACKTOTAL=12"),
                testing::Not(HasSubstr("cannot hold")));
    EXPECT_THAT(folder_.Run(edit + "a.mp3 -add0=MEDIA=CD -add1=PUBLISHER=P"),
                testing::Not(HasSubstr("cannot hold")));
    // The codec is FLAC, but it is inside an Ogg file, so the container decides whether tags can
    // be written.
    EXPECT_EQ(folder_.Convert("a.ogg", "[ID Tag Update]", "-add0=title=Tune"),
              "Tag writing is not supported for this file format\r\nfailed");
}

// In a collection, some songs may have a format without tag writing, or lie on a write-protected disk.
TEST_F(TagTasks, NeedNoWritableFileIfNothingChanges)
{
    // Both copies have the artist A. The second differs only in its name, which doesn't fit its
    // tags.
    folder_.Run("ffmpeg -v error -i in.wav -metadata title=Song -metadata artist=A 'A - Song.wma';"
                "cp 'A - Song.wma' 'B - Song.wma'");
    const std::string error = "Tag writing is not supported for this file format\r\nfailed";
    // The title already has this value, so there is nothing to write and no error. The next rule
    // changes it and must fail.
    EXPECT_EQ(folder_.Convert("A - Song.wma", "[ID Tag Update]", "-add0=title=Song"), "");
    EXPECT_EQ(folder_.Convert("A - Song.wma", "[ID Tag Update]", "-add0=title=Tune"), error);
    EXPECT_EQ(folder_.Convert("A - Song.wma", "[ID Tag Update]", "-delexcept0=title -delexcept1=artist"),
              error)
        << "there may be tags that are never displayed";
    // The name gives the artist A and the title Song, which are the values in the file. For the
    // other copy it gives B, so a write would be needed.
    EXPECT_EQ(folder_.Convert("A - Song.wma", "[Tag From Filename]", "'-naming=[artist] - [title]'"), "");
    EXPECT_EQ(folder_.Convert("B - Song.wma", "[Tag From Filename]", "'-naming=[artist] - [title]'"), error);
}

// Some programs write ID3 tags around files of any format. Others read only the format's own tags.
TEST_F(TagTasks, IncludeID3TagsAroundOtherFormats)
{
    // Saves a tag to a file of its own, which can then be put in front of a file of any format.
    folder_.Run(R"(/usr/bin/python3 - <<'END'
from mutagen.id3 import ID3, Frames as F
tag = ID3()
for frame in F['TIT2'](text='Old'), F['TPE1'](text='Singer'), F['TALB'](text='Record'):
    tag.add(frame)
tag.save('id3')
END
)");
    for (const std::string file : {"a.flac", "a.wv", "a.opus"}) {
        // The file begins with the ID3 tag, while the format's own tags have none of its three
        // fields.
        folder_.Run("ffmpeg -v error -i in.wav " + file + "; cp " + file + " plain; cat id3 plain > " + file);
        const std::string audio = folder_.Hash(file);
        // The fields of the ID3 tag must reach the new file, as a player that reads this tag shows
        // them too.
        EXPECT_EQ(folder_.Convert(file, "FLAC", "", "out.flac"), "");
        EXPECT_EQ(folder_.Run("metaflac --export-tags-to=- out.flac | grep -v -i encoder"),
                  "Album=Record\nArtist=Singer\nTitle=Old\n")
            << file;
        // The rule names only the title, but the other fields have to be copied to the format's
        // own tag, as the check without the ID3 tag shows.
        EXPECT_EQ(folder_.Convert(file, "[ID Tag Update]", "-add0=title=New"), "");
        EXPECT_EQ(folder_.Hash(file), audio);
        // Without the ID3 tag, the format's own remains.
        const std::string own =
            "/usr/bin/python3 -c \"import sys; from mutagen.id3 import ID3; f = sys.argv[1]; "
            "open('own-' + f, 'wb').write(open(f, 'rb').read()[ID3(f).size:])\" " +
            file + "; ffprobe -v error -show_entries format_tags:stream_tags own-" + file +
            " | grep -i '^TAG:[at]' | sort -f";
        EXPECT_EQ(folder_.Run(own), "TAG:Album=Record\nTAG:Artist=Singer\nTAG:title=New\n") << file;
        EXPECT_THAT(Tags(file), HasSubstr("=New\n"));
        // Both kinds of tags must go, or the fields of the other would show again.
        EXPECT_EQ(folder_.Convert(file, "[ID Tag Update]", "-delall0"), "");
        EXPECT_EQ(Tags(file), "") << file;
    }
}

// Elements whose names start with "_" are the engine's own. Files may contain fields with such names.
TEST_F(TagTasks, IgnoreForgedElements)
{
    // The tag has one real field and four with names of the engine. Their content is of a form
    // that might be taken for frames, a chunk, a disc's contents or a picture. The last of them is
    // text where a picture would be binary.
    folder_.Run(R"(lame --quiet in.wav a.mp3
/usr/bin/python3 - <<'END'
from mutagen.apev2 import APEv2, APEValue, BINARY
tag = APEv2()
tag['Title'] = 'Song'
tag['_id3frames'] = APEValue(b'ID3\4\0\0\0\0\0\x0ETKWD\0\0\0\4\0\1\0\0\0\0', BINARY)
tag['_riff_1'] = APEValue(b'fmt \1\0\x08\0', BINARY)
tag['_cdtoc'] = APEValue(b'x', BINARY)
tag['_albumart_1_Front Album Cover'] = 'text'
tag.save('a.mp3')
END
)");
    // Each encoder must still write a file with audio and the real title. The first pair sets the
    // type of the list, to which the others are converted.
    for (const auto &[encoder, file] : {std::pair("mp3 (Lame)", "out.mp3"),
                                        {"Wave", "out.wav"},
                                        {"Aiff", "out.aiff"},
                                        {"FLAC", "out.flac"}}) {
        EXPECT_EQ(folder_.Convert("a.mp3", encoder, "", file), "");
        EXPECT_EQ(folder_.Hash(file).empty(), false);
        EXPECT_THAT(Tags(file), HasSubstr("=Song\n"));
    }
}

TEST_F(TagTasks, KeepFieldsThatAreNamedLikeThoseOfTheEngine)
{
    // The name begins with an underscore like those of the engine, but the field belongs to the
    // file.
    folder_.Run("echo '<Tags><Tag><Simple>"
                "<Name>_MINE</Name><String>yes</String></Simple></Tag></Tags>' > tags.xml;"
                "mkvmerge -q -o a.mka --global-tags tags.xml in.wav");
    // Looks at the tags of the container and of its streams, as the formats differ in this. A
    // missing field gives an empty string and not an error.
    const auto field = [this](const std::string &file) {
        return folder_.Run("ffprobe -v error -show_entries format_tags:stream_tags " + file +
                           " | grep MINE || true");
    };
    // Edits a copy, because the file itself is the source of the next conversion and must keep the
    // value "yes".
    const auto expectEditable = [&](const std::string &file) {
        EXPECT_EQ(field(file), "TAG:_MINE=yes\n") << file;
        folder_.Run("cp " + file + " edited-" + file);
        EXPECT_EQ(folder_.Convert("edited-" + file, "[ID Tag Update]", "-add0=_MINE=no"), "");
        EXPECT_EQ(field("edited-" + file), "TAG:_MINE=no\n") << file;
        // The name in this rule starts with the fullwidth underscore, U+FF3F, and yet it must find
        // the field that the file stores with an ordinary one.
        EXPECT_EQ(folder_.Convert("edited-" + file, "[ID Tag Update]", "-delsingle0=\uFF3FMINE"), "");
        EXPECT_EQ(field("edited-" + file), "") << file;
    };
    expectEditable("a.mka");
    // Each output is the next source, so the field passes through all formats in turn. If one of
    // them dropped or renamed it, the check after that step would fail.
    for (const auto &[source, encoder, output] : {std::tuple("a.mka", "FLAC", "a.flac"),
                                                  {"a.flac", "mp3 (Lame)", "a.mp3"},
                                                  {"a.mp3", "Apple Lossless", "a.m4a"},
                                                  {"a.m4a", "WavPack", "a.wv"},
                                                  {"a.wv", "Opus", "a.opus"}}) {
        EXPECT_EQ(folder_.Convert(source, encoder, "", output), "");
        expectEditable(output);
    }
}

// Stored rules and other programs use these names.
TEST_F(TagTasks, KeepNamesOfOtherPrograms)
{
    folder_.Run("ffmpeg -v error -i in.wav -metadata title=Song -metadata CatalogNumber=X1 a.wv");
    // The rule must match the names as they are given here, so both fields are kept.
    EXPECT_EQ(folder_.Convert("a.wv", "[ID Tag Update]", "-delexcept0=Title -delexcept1=CatalogNumber"), "");
    // The second file is written from the fields as they were read, so it shows whether the
    // spelling "CatalogNumber" survives that way too.
    EXPECT_EQ(folder_.Convert("a.wv", "WavPack", "", "out.wv"), "");
    EXPECT_THAT(Tags("out.wv"), HasSubstr("TAG:CatalogNumber=X1\n"));
}

// ID3v2 calls the label "publisher". Other formats have fields for both.
TEST_F(TagTasks, ReplaceThePublisherOfID3Tags)
{
    for (const std::string file : {"a.mp3", "a.wav", "a.aiff"}) {
        // Opens the file in Python. The command stays open so that each use can add statements and
        // the closing quote.
        const std::string open =
            "/usr/bin/python3 -c \"import mutagen, mutagen.id3 as i; f = mutagen.File('" + file + "');";
        // A file without tags gets an empty one first, as the frame has to be added to something.
        folder_.Run("ffmpeg -v error -i in.wav " + file + ";" + open +
                    "f.tags or f.add_tags(); f.tags.add(i.TPUB(0, 'Old')); f.save()\"");
        EXPECT_EQ(folder_.Convert(file, "[ID Tag Update]", "-add0=publisher=New"), "");
        // The new value must be in the frame that had the old one. A user-defined frame, TXXX,
        // would leave the file with two publishers.
        EXPECT_EQ(folder_.Run(open + "print(f.tags['TPUB'], f.tags.getall('TXXX'))\""), "New []\n") << file;
    }
}

TEST_F(TagTasks, KeepLinksToPictures)
{
    // In an ID3 picture, the type "-->" means that the data is an address and not an image. The
    // real cover has 200 pixels on each side.
    folder_.Run(R"(lame --quiet in.wav a.mp3; convert -size 200x200 plasma: cover.jpg
/usr/bin/python3 - <<'END'
import mutagen.id3 as i
t = i.ID3()
t.add(i.APIC(encoding=0, mime='-->', type=4, desc='link', data=b'http://x/a.jpg'))
t.add(i.APIC(encoding=0, mime='image/jpeg', type=3, desc='', data=open('cover.jpg', 'rb').read()))
t.save('a.mp3')
END)");
    // The limit of 100 makes the program reduce the cover, so the pictures are written again. The
    // link can't be scaled and must be kept as it is.
    EXPECT_EQ(folder_.Convert("a.mp3", "[ID Tag Update]", "-maxart=100"), "");
    EXPECT_EQ(folder_.Run("/usr/bin/python3 -c \"import mutagen.id3 as i; print([p.mime for p in "
                          "i.ID3('a.mp3').getall('APIC')])\""),
              "['image/jpeg', '-->']\n");
    EXPECT_EQ(folder_.Convert("a.mp3", "FLAC", "", "out.flac"), "");
    // Each block of the list has one line with "METADATA", so the count is that of the pictures.
    // Only the real image is taken over.
    EXPECT_EQ(folder_.Run("metaflac --list --block-type=PICTURE out.flac | grep -c METADATA"), "1\n");
}

// Speex files from other programs can have pictures, but this one writes none.
TEST_F(TagTasks, KeepPicturesThatCannotBeReplaced)
{
    // The pictures are of type 4, the back cover, and type 3, the front. They are stored in this
    // order as base64 text in a comment field.
    folder_.Run(R"(sox in.wav -r 16000 -c 1 low.wav; speexenc --quiet low.wav a.spx
convert -size 9x9 xc:red cover.png; convert -size 9x9 xc:blue new.png
/usr/bin/python3 - <<'END'
import base64, mutagen
from mutagen.flac import Picture
f = mutagen.File('a.spx')
pictures = []
for kind in 4, 3:
    p = Picture()
    p.type, p.mime, p.data = kind, 'image/png', open('cover.png', 'rb').read()
    pictures.append(base64.b64encode(p.write()).decode())
f['metadata_block_picture'] = pictures
f.save()
END)");
    // Prints the types of the pictures, so a lost, replaced or reordered one shows.
    const std::string pictures =
        "/usr/bin/python3 -c \"import base64, mutagen; from mutagen.flac import Picture; print([Picture("
        "base64.b64decode(p)).type for p in mutagen.File('a.spx').get('metadata_block_picture', [])])\"";
    // Both rules would need new pictures to be written. The program must warn and leave the old
    // ones, not delete them and then fail to add others.
    for (const char *rule : {"-importart=new.png", "-arttojpg"}) {
        EXPECT_THAT(folder_.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=a.spx "
                                               "-outfile=out.IGNORE '-convert_to=[ID Tag Update]' " +
                                std::string(rule)),
                    HasSubstr("cannot hold these fields as given: Album Art"));
        EXPECT_EQ(folder_.Run(pictures), "[4, 3]\n") << rule;
    }
    // Here the rule keeps the pictures and removes other fields, so none may be lost by rewriting
    // the tag.
    EXPECT_EQ(folder_.Convert("a.spx", "[ID Tag Update]", "'-delexcept0=[Album Artwork]'"), "");
    EXPECT_EQ(folder_.Run(pictures), "[4, 3]\n");
    // Deleting works even though adding doesn't, and it can single out one picture: the back cover
    // goes, the front stays.
    EXPECT_EQ(folder_.Convert("a.spx", "[ID Tag Update]", "'-delsingle0=_albumart_1_Back Album Cover'"), "");
    EXPECT_EQ(folder_.Run(pictures), "[3]\n");
}

// Otherwise the next run would convert the song again. M4A files don't store that the picture is the cover.
TEST_F(TagTasks, LeaveAFileThatHasTheImportedCover)
{
    folder_.Run(
        "convert -size 9x9 xc:red cover.png; ffmpeg -v error -i in.flac -i cover.png -map 0 -map 1 -c:v "
        "copy -disposition:v attached_pic a.m4a; touch -d 2001-02-03 a.m4a");
    // The picture is equal to the one in the file, so the old date must remain as a sign that
    // nothing was written.
    EXPECT_EQ(folder_.Convert("a.m4a", "[ID Tag Update]", "-importart=cover.png"), "");
    EXPECT_EQ(folder_.Run("date -r a.m4a +%F"), "2001-02-03\n");
    // The same name now has another picture. This proves that the content is compared, and that
    // the date does change after a write.
    folder_.Run("convert -size 9x9 xc:blue cover.png");
    EXPECT_EQ(folder_.Convert("a.m4a", "[ID Tag Update]", "-importart=cover.png"), "");
    EXPECT_NE(folder_.Run("date -r a.m4a +%F"), "2001-02-03\n");
}

// If audio were moved within its own file, a crash would damage the file. The second link shows the old file.
TEST_F(TagTasks, WriteANewFileIfTheAudioMoves)
{
    // The title grows from one letter to 200, which is to be more than the tag has room for.
    const std::string title(200, 'x');
    folder_.Run("sox in.wav long.wav repeat 9; lame --quiet --id3v2-only --tt a long.wav " + title +
                ".mp3; ffmpeg -v error -i long.wav -metadata title=a " + title + ".wav");
    for (const std::string &file : {title + ".mp3", title + ".wav"}) {
        // The link keeps the content that the file has now, even after another file takes over its
        // name. The copy is there to compare it with.
        folder_.Run("ln " + file + " old; cp " + file + " before");
        const std::string audio = folder_.Hash(file);
        EXPECT_EQ(folder_.Convert(file, "[Tag From Filename]", "'-naming=[title]'"), "");
        // A silent cmp shows that the old content was not touched. The listing must give just one
        // name with this ending, so no temporary file is left.
        EXPECT_EQ(folder_.Run("cmp old before; rm old before; ls x*" + file.substr(200)), file + "\n");
        EXPECT_THAT(Tags(file), HasSubstr("=" + title));
        EXPECT_EQ(folder_.Hash(file), audio);
    }
}

TEST_F(TagTasks, ReadTagsFromPaths)
{
    folder_.Run("mkdir -p 'Band/Record'; cp in.flac 'Band/Record/07a Tune.flac'");
    const std::string file = "Band/Record/07a Tune.flac", tags = "metaflac --export-tags-to=- '" + file + "'";
    // Three levels of the path are read. From "07a" only the number 7 is taken, and the comment,
    // which the pattern doesn't name, stays.
    EXPECT_EQ(folder_.Convert(file, "[Tag From Filename]", "'-naming=[artist]/[album]/[track] [title]'"), "");
    EXPECT_EQ(folder_.Run(tags + " | sort -f"),
              "album=Record\nartist=Band\ncomment=old\ntitle=Tune\nTRACKNUMBER=7\n");
    // The pattern now takes the whole name as the title. With this option, fields that it doesn't
    // give are removed instead of kept.
    EXPECT_EQ(folder_.Convert(file, "[Tag From Filename]", "'-naming=[title]' -dropidtags"), "");
    EXPECT_EQ(folder_.Run(tags), "title=07a Tune\n");

    folder_.Run("metaflac --set-tag=TRACKNUMBER=4 'in.flac'; cp in.flac '12 songs.flac'");
    // Only the total is read from the name, so the number 4 that the file already has must remain.
    EXPECT_EQ(folder_.Convert("12 songs.flac", "[Tag From Filename]", "'-naming=[track_total] songs'"), "");
    EXPECT_EQ(folder_.Run("metaflac --show-tag=TRACKNUMBER --show-tag=TRACKTOTAL '12 songs.flac'"),
              "TRACKNUMBER=4\nTRACKTOTAL=12\n");
    folder_.Run("metaflac --remove-tag=DATE --set-tag=DATE=2024-05-12 in.flac; cp in.flac '2024 Gloria.flac';"
                "cp in.flac '2023 Gloria.flac'");
    // A year that agrees with the stored date must not shorten it: with 2024, the date 2024-05-12
    // stays. The year 2023 contradicts it and replaces it.
    for (const auto &[year, date] :
         {std::pair<std::string, std::string>{"2024", "2024-05-12"}, {"2023", "2023"}}) {
        const std::string song = "'" + year + " Gloria.flac'";
        EXPECT_EQ(folder_.Convert(year + " Gloria.flac", "[Tag From Filename]", "'-naming=[year] [title]'"),
                  "");
        EXPECT_EQ(folder_.Run("metaflac --show-tag=DATE " + song), "Date=" + date + "\n");
    }
    // Without a pattern there is nothing that the name could fit, so the task fails instead of
    // doing nothing.
    EXPECT_THAT(folder_.Convert("in.flac", "[Tag From Filename]"),
                testing::AllOf(HasSubstr("does not fit the pattern"), EndsWith("failed")));
}

TEST(FilenamePattern, ReadsTagsFromPaths)
{
    // The separators of the pattern decide where a field ends. If one occurs more often than
    // needed, the first field is kept short: "A - B - C" gives the artist A and the title "B - C".
    // A track or a year must look like a number, so "Kino - Song" doesn't fit "[track] - [title]".
    // "[artist]" used twice takes its last value, so "A_B" gives B. Doubled brackets stand for a
    // bracket in the name.
    const struct {
        // Numbers lose their leading zeros, and a total is shown after a slash: "03 of 09" gives
        // 3/9. Folders are compared from the end of the path, and an empty part between two
        // slashes skips one: in "[artist]//[title]", the folder Record is passed over.
        const wchar_t *Pattern, *Path, *Tags;   // empty: the path does not match
    } cases[] = {
        {L"[artist] - [title]", L"/Music/Band - Song.mp3", L"artist: Band\r\ntitle: Song"},
        {L"[artist] - [title]", L"/Music/Song.mp3", L""},
        {L"[artist] - [title]", L"/Music/ - Song.mp3", L""},
        {L"[artist] - [title]", L"/Music/A - B - C.mp3", L"artist: A\r\ntitle: B - C"},
        {L"Live - [artist] - [title]", L"/Music/Live - Band - Song.mp3", L"artist: Band\r\ntitle: Song"},
        {L"Live - [artist] - [title]", L"/Music/Band - Song - Live.mp3", L""},
        {L"Track [track] - [title]", L"/Track 07 - Song.mp3", L"track: 7\r\ntitle: Song"},
        {L"[title] (live)", L"/One (live) and two (live).mp3", L"title: One (live) and two"},
        {L"[title] (live)", L"/Song (live) 2.mp3", L""},
        {L"[title] [track]", L"/Blue Moon 03.mp3", L"title: Blue Moon\r\ntrack: 3"},
        {L"[artist] - [track] - [title]", L"/A - 07a - B - 2 - C.mp3",
         L"artist: A\r\ntrack: 7\r\ntitle: B - 2 - C"},
        {L"[album] - [disc] - [title]", L"/A - CD 1 - 99 - B.mp3",
         L"album: A\r\ndisc: CD 1\r\ntitle: 99 - B"},
        {L"[title] [track]", L"/Blue Moon.mp3", L""},
        {L"[track] - [title]", L"/05. Long Song - Part 2.mp3", L""},
        {L"[track] - [title]", L"/05. 1999 - Live.mp3", L""},
        {L"[track] - [title]", L"/1-05 - Song.mp3", L""},
        {L"[track] - [title]", L"/2nd Symphony - Adagio.mp3", L""},
        {L"[track] - [title]", L"/Kino - Song.mp3", L""},
        {L"[track] - [title]", L"/02. - Song.mp3", L"track: 2\r\ntitle: Song"},
        {L"[track] - [title]", L"/2 of 12 - Song.mp3", L"track: 2\r\ntitle: Song"},
        {L"[track] - [title]", L"/A3 - Song.mp3", L"track: A3\r\ntitle: Song"},
        {L"[year] - [album]", L"/2 Voices - Hits.mp3", L""},
        {L"[year] - [album]", L"/1999-05-12 - Hits.mp3", L"year: 1999\r\nalbum: Hits"},
        {L"[year] - [album]", L"/12.05.1999 - Hits.mp3", L"year: 1999\r\nalbum: Hits"},
        {L"[year] - [album]", L"/12 Songs of 1999 - Hits.mp3", L""},
        {L"[artist] - [title]", L"/Ave-Maria.mp3", L""},
        {L"[artist] - [title]", L"/Andre\u0301-E\u0301lan.mp3", L""},
        {L"[artist] - [title]", L"/Ave-Maria -Live.mp3", L"artist: Ave-Maria\r\ntitle: Live"},
        {L"[artist]-[title]", L"/Band-Song.mp3", L"artist: Band\r\ntitle: Song"},
        {L"[track] [artist] - [title]", L"/04 Kyrie (Franz-Messe).mp3", L""},
        {L"[track] - [artist] - [title]", L"/2024-05-12 Probe 03 Kyrie.mp3", L""},
        {L"[track] - [title]", L"/01-Song.mp3", L"track: 1\r\ntitle: Song"},
        {L"[track] - [title]", L"/07a-Song.mp3", L"track: 7\r\ntitle: Song"},
        {L"[track] - [title]", L"/05-99 Luftballons.mp3", L"track: 5\r\ntitle: 99 Luftballons"},
        {L"[disc] - [track] - [title]", L"/1-05-Song.mp3", L"disc: 1\r\ntrack: 5\r\ntitle: Song"},
        {L"/[genre]/[artist]/[album] ([year])/[track]-[title]",
         L"/x/Rock/Band/Record (1999 live)/03- Song.flac",
         L"genre: Rock\r\nartist: Band\r\nalbum: Record\r\nyear: 1999\r\ntrack: 3\r\ntitle: Song"},
        {L"[artist] - [album]/[title]", L"/Other - Name/Record/Song.flac", L""},
        {L"[artist]//[title]", L"/Band/Record/Song.flac", L"artist: Band\r\ntitle: Song"},
        {L"[artist]/", L"/Band/Song.flac", L"artist: Band"},
        {L"[artist]/[album]/[track] [artist] - [title]",
         L"/Various Artists/Hits 85/04 A-ha - Take On Me.flac",
         L"album: Hits 85\r\ntrack: 4\r\nartist: A-ha\r\ntitle: Take On Me"},
        {L"[track_total] songs/[track] [title]", L"/12 songs/04 Song.flac", L"track: 4/12\r\ntitle: Song"},
        {L"[album]/[track]", L"/Record/Song.flac", L""},
        {L"[album]/[track]", L"/Record/01 - Song.flac", L"album: Record\r\ntrack: 1"},
        {L"[track]", L"/02-Song.flac", L"track: 2"},
        {L"[track]", L"/03 7 Songs.flac", L"track: 3"},
        {L"[track]", L"/1-05 - Song.flac", L""},
        {L"[track]", L"/2nd Symphony.flac", L""},
        {L"[disc]-[track]", L"/1-05 - Song.flac", L"disc: 1\r\ntrack: 5"},
        {L"[artist]-[track]", L"/Unit-182-04-Song.flac", L"artist: Unit-182\r\ntrack: 4"},
        {L"[artist] - [track]", L"/Band - 2 Men - 05.flac", L"artist: Band - 2 Men\r\ntrack: 5"},
        {L"[album] [track]", L"/Hits 85 04 Song.flac", L""},
        {L"[title] - [track]", L"/Summer - 69 Remix.flac", L""},
        {L"[[[disc]]] [title]", L"[2] Song.flac", L"disc: 2\r\ntitle: Song"},
        {L"[track_unpad] of [track_total] [title]", L"03 of 09 Song.flac", L"track: 3/9\r\ntitle: Song"},
        {L"[disc_total]-[disc]", L"2-1.flac", L"disc: 1/2"},
        {L"[artist]_[artist]", L"A_B.flac", L"artist: B"},
        {L"no fields", L"no fields.flac", L""},
    };
    for (const auto &[pattern, path, tags] : cases)
        EXPECT_EQ(ReadTagsFromPath(path, pattern).value_or(NTag()).ToDebugText().ToUTF8(),
                  XStr(tags).ToUTF8())
            << XStr(pattern).ToUTF8() << " " << XStr(path).ToUTF8();
}
