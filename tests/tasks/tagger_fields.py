"""Writes the fields of common taggers to a file, or prints those that a file lacks.

tagger_fields.py write|check FILE
"""

import sys

import mutagen
from mutagen.id3 import Frames
from mutagen.mp4 import MP4FreeForm

# Value, name in Vorbis comments, ID3v2 frame (with its description, owner or function), MP4 item, APE item.
# Names of MP4 items without "©" and with capitals are freeform items.
FIELDS = [
    ("Group", "GROUPING", "TIT1", "©grp", "Grouping"),
    ("Poet", "LYRICIST", "TEXT", "LYRICIST", "Lyricist"),
    ("Am", "INITIALKEY", "TKEY", "INITIALKEY", "INITIALKEY"),
    ("eng", "LANGUAGE", "TLAN", "LANGUAGE", "Language"),
    ("Calm", "MOOD", "TMOO", "MOOD", "Mood"),
    ("1985", "ORIGINALDATE", "TDOR", "ORIGINALDATE", "ORIGINALDATE"),
    ("1985", "ORIGINALYEAR", "TXXX:originalyear", "ORIGINALYEAR", "ORIGINALYEAR"),
    ("Mixa", "REMIXER", "TPE4", "REMIXER", "MixArtist"),
    ("Opus 1", "WORK", "TXXX:WORK", "©wrk", "WORK"),
    ("Largo", "MOVEMENTNAME", "MVNM", "©mvn", "MOVEMENTNAME"),
    ("2", "MOVEMENT", "MVIN", "©mvi", "MOVEMENT"),
    ("4", "MOVEMENTTOTAL", "MVIN/", "©mvc", "MOVEMENTTOTAL"),
    ("Baton", "CONDUCTOR", "TPE3", "©con", "Conductor"),
    ("Quartet", "ENSEMBLE", "TXXX:ENSEMBLE", "ENSEMBLE", "ENSEMBLE"),
    ("Choir", "ALBUMARTIST", "TPE2", "aART", "Album Artist"),
    ("Ann", "ARRANGER", "TIPL:arranger", "ARRANGER", "Arranger"),
    ("Ben", "PRODUCER", "TIPL:producer", "PRODUCER", "Producer"),
    ("Cem", "DJMIXER", "TIPL:DJ-mix", "DJMIXER", "DJMixer"),
    ("Dan (violin)", "PERFORMER", "TMCL:violin", "PERFORMER", "Performer"),
    ("Part", "SUBTITLE", "TIT3", "SUBTITLE", "Subtitle"),
    ("Night", "DISCSUBTITLE", "TSST", "DISCSUBTITLE", "DiscSubtitle"),
    ("CAT-1", "CATALOGNUMBER", "TXXX:CATALOGNUMBER", "CATALOGNUMBER", "CatalogNumber"),
    ("4711", "BARCODE", "TXXX:BARCODE", "BARCODE", "Barcode"),
    ("Firm", "LABEL", "TPUB", "LABEL", "Label"),
    ("128", "BPM", "TBPM", "tmpo", "BPM"),
    ("\u3000\u00a0\u97f3", "ARTISTS", "TXXX:ARTISTS", "ARTISTS", "Artists"),
    ("  Indented\n  lines", "LYRICS", "USLT", "©lyr", "Lyrics"),
    ("Song, The", "TITLESORT", "TSOT", "sonm", "TITLESORT"),
    ("Poet, A", "COMPOSERSORT", "TSOC", "soco", "COMPOSERSORT"),
    ("Old", "ORIGINALARTIST", "TOPE", "ORIGINALARTIST", "Original Artist"),
    ("http://a.b/", "WEBSITE", "WOAR", "WEBSITE", "Weblink"),
    ("album", "RELEASETYPE", "TXXX:MusicBrainz Album Type", "MusicBrainz Album Type", "MUSICBRAINZ_ALBUMTYPE"),
    ("id1", "MUSICBRAINZ_TRACKID", "UFID:http://musicbrainz.org", "MusicBrainz Track Id", "MUSICBRAINZ_TRACKID"),
    ("id2", "MUSICBRAINZ_ALBUMID", "TXXX:MusicBrainz Album Id", "MusicBrainz Album Id", "MUSICBRAINZ_ALBUMID"),
    ("id3", "ACOUSTID_ID", "TXXX:Acoustid Id", "Acoustid Id", "ACOUSTID_ID"),
    ("7", "ENERGYLEVEL", "TXXX:ENERGYLEVEL", "ENERGYLEVEL", "ENERGYLEVEL"),
]
RATING = ("RATING", "POPM", "rate", "Rating")
RATINGS = ("3", "128", "60", "3")


def column(file):
    return {"MP3": 2, "MP4": 3, "WavPack": 4}.get(type(file).__name__, 1)


def mp4_name(name):
    return name if name[0] == "©" or name.islower() or name == "aART" else "----:com.apple.iTunes:" + name


def write_id3(tags, name, value):
    frame, _, detail = name.partition(":")
    if frame == "TXXX":
        tags.add(Frames[frame](encoding=3, desc=detail, text=[value]))
    elif frame == "UFID":
        tags.add(Frames[frame](owner=detail, data=value.encode()))
    elif detail:
        people = tags[frame].people if frame in tags else []
        tags.add(Frames[frame](encoding=3, people=people + [[detail, value.split(" (")[0]]]))
    elif frame == "POPM":
        tags.add(Frames[frame](email="Windows Media Player 9 Series", rating=int(value)))
    elif frame == "MVIN/":
        tags["MVIN"].text[0] += "/" + value
    elif frame[0] == "W":
        tags.add(Frames[frame](url=value))
    else:
        tags.add(Frames[frame](encoding=3, lang="eng", text=value if frame == "USLT" else [value]))


def write_mp4(tags, name, value):
    name = mp4_name(name)
    if name[0] == "-":
        tags[name] = MP4FreeForm(value.encode())
    else:
        tags[name] = [int(value)] if name in ("©mvi", "©mvc", "tmpo") else value


def read(tags, kind):
    fields = {}
    for name, value in tags.items():
        if kind == 3:
            value = value[0]
            fields[name.lower()] = bytes(value).decode() if isinstance(value, MP4FreeForm) else str(value)
        elif kind != 2:
            fields[name.lower()] = str(value[0])
        elif value.FrameID in ("TIPL", "TMCL"):   # version 2.3 has one list for both
            for function, person in value.people:
                fields["tipl:" + function.lower()] = person
                fields["tmcl:" + function.lower()] = "%s (%s)" % (person, function)
        elif value.FrameID == "MVIN":
            fields["mvin"], _, fields["mvin/"] = value.text[0].partition("/")
        elif value.FrameID == "UFID":
            fields[name.lower()] = value.data.decode()
        elif value.FrameID in ("POPM", "USLT"):
            fields[value.FrameID.lower()] = str(getattr(value, "rating", None) or value.text)
        else:
            text = value.url if name[0] == "W" else str(value.text[0])
            fields[(value.FrameID if name[0] == "W" else name).lower()] = text
    return fields


def main(action, path):
    file = mutagen.File(path)
    kind = column(file)
    rows = [(row[kind], row[0]) for row in FIELDS] + [(RATING[kind - 1], RATINGS[kind - 1])]
    if action == "check":
        fields = read(file.tags, kind)
        for name, value in rows:
            found = fields.get((mp4_name(name) if kind == 3 else name).lower())
            if found != value:
                print("%s: %r instead of %r" % (name, found, value))
        return
    if file.tags is None:
        file.add_tags()
    for name, value in rows:
        if kind == 2:
            write_id3(file.tags, name, value)
        elif kind == 3:
            write_mp4(file.tags, name, value)
        else:
            file.tags[name] = value
    file.save()


main(*sys.argv[1:])
