"""Prints the fields that mutagen finds in an MP3, M4A or FLAC file, one per line.

Fields with a standard name in their format are printed with a common name, all others with their own.
"""

import sys

import mutagen

NAMES = {
    "TIT2": "title", "TPE1": "artist", "TALB": "album", "TPE2": "album artist", "TRCK": "track", "TPOS": "disc",
    "TDRC": "year", "TCON": "genre", "TCOM": "composer", "TCOP": "copyright", "TPUB": "label",
    "COMM::eng": "comment", "USLT::eng": "lyrics", "TSOT": "title sort", "TSOP": "artist sort",
    "TSOA": "album sort", "TSO2": "album artist sort",
    "©nam": "title", "©ART": "artist", "©alb": "album", "aART": "album artist", "trkn": "track", "disk": "disc",
    "©day": "year", "©gen": "genre", "©wrt": "composer", "cprt": "copyright",
    "©cmt": "comment", "©lyr": "lyrics", "sonm": "title sort", "soar": "artist sort", "soal": "album sort",
    "soaa": "album artist sort",
    "TIT1": "grouping", "©grp": "grouping", "TEXT": "lyricist", "TKEY": "initial key", "initialkey": "initial key",
    "TLAN": "language", "TMOO": "mood", "TDOR": "original date", "originaldate": "original date", "TPE4": "remixer",
    "MVNM": "movement name", "©mvn": "movement name", "movementname": "movement name", "MVIN": "movement",
    "©mvi": "movement", "©mvc": "movementtotal",
    "TBPM": "tempo", "tmpo": "tempo", "bpm": "tempo",
    "albumartist": "album artist", "tracknumber": "track", "discnumber": "disc", "date": "year",
    "titlesort": "title sort", "artistsort": "artist sort", "albumsort": "album sort",
    "albumartistsort": "album artist sort",
}


def text(value):
    if isinstance(value, tuple):
        return "%d/%d" % value
    return bytes(value).decode() if isinstance(value, bytes) else str(value)


def main(path):
    file = mutagen.File(path)
    fields = {}
    pictures = [(picture.type, picture.data) for picture in getattr(file, "pictures", [])]
    for name, value in file.tags.items():
        if name.startswith("APIC"):
            pictures.append((value.type, value.data))
        elif name == "covr":
            pictures += [(3, bytes(picture)) for picture in value]
        else:
            values = value if isinstance(value, list) else getattr(value, "text", [value])
            values = [values] if isinstance(values, str) else values
            lower = name.lower().removeprefix("----:com.apple.itunes:")
            fields[NAMES.get(name, NAMES.get(lower, lower if name[0] == "-" else name))] = " & ".join(text(value) for value in values)
    for name in ("track", "disc", "movement"):
        total = fields.pop(name + "total", None)
        if total:
            fields[name] += "/" + total
    for name, value in sorted(fields.items()):
        print("%s=%s" % (name, value))
    for kind, data in pictures:
        with open("cover.jpg", "rb") as cover:
            print("picture %d%s" % (kind, "" if data == cover.read() else " is another"))


main(sys.argv[1])
