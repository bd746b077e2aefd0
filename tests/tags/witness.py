"""What an independent program finds in the tags of a file, and the tags that it writes.

witness.py read FILE KIND    prints the fields, one a line
witness.py write FILE KIND   writes a set of fields
The kinds are 3 and 4 (for ID3v2), ape and ogg. Pictures are compared with cover.png.
"""

import base64
import hashlib
import sys

import mutagen
from mutagen import apev2, flac, id3

LYRICS = "\n".join("Строка %d 歌詞" % line for line in range(10000))


def digest(data):
    with open("cover.png", "rb") as file:
        cover = file.read()
    known = {cover: "cover", cover[::-1]: "cover, backwards"}
    return known.get(data) or "%d bytes, %s" % (len(data), hashlib.md5(data).hexdigest()[:8])


def show(name, values):
    values = [digest(v.encode()) if len(v) > 1000 else v for v in values]
    print(name + " = " + " | ".join(v.replace("\r", "\\r") for v in values))


def read_id3(path):
    tag = id3.ID3(path, translate=False)
    print("version = %d.%d" % tag.version[:2])
    for frame in sorted(tag.values(), key=lambda f: f.HashKey):
        if frame.FrameID == "APIC":
            print("APIC = %d %s %r %s" % (frame.type, frame.mime, frame.desc, digest(frame.data)))
        elif frame.FrameID == "POPM":
            print("POPM = %s %d" % (frame.email, frame.rating))
        elif frame.FrameID == "USLT":
            show("USLT", [frame.text])
        elif hasattr(frame, "text"):
            show(frame.HashKey, [str(text) for text in frame.text])
        elif hasattr(frame, "url"):
            show(frame.HashKey, [frame.url])
        else:
            print("%s = %s" % (frame.HashKey, digest(frame.data)))


def read_ape(path):
    for name, value in sorted(apev2.APEv2(path).items()):
        if value.kind == apev2.TEXT:
            show(name, list(value))
        elif value.kind == apev2.BINARY and name.startswith("Cover Art"):
            text, _, data = value.value.partition(b"\0")
            print("%s = %s %s" % (name, text.decode(), digest(data)))
        else:
            print("%s = kind %d %s" % (name, value.kind, digest(bytes(value.value, "utf-8")
                                       if isinstance(value.value, str) else value.value)))


def read_ogg(path):
    tags = mutagen.File(path).tags
    for name in sorted({name for name, _ in tags if not name.startswith("ENCODER")}):
        if name.lower() != "metadata_block_picture":
            show(name, tags[name])
            continue
        for value in tags[name]:
            picture = flac.Picture(base64.b64decode(value))
            print("picture = %d %s %r %dx%d %s" % (picture.type, picture.mime, picture.desc, picture.width,
                                                   picture.height, digest(picture.data)))


def write_id3(path, version, cover):
    tag = id3.ID3()
    for frame in [
        id3.TIT2(3, "Песня"), id3.TPE1(3, ["Ärzte", "東京"]), id3.TALB(0, "Album"), id3.TCON(0, ["Rock"]),
        id3.TDRC(0, "2004-05-12"), id3.TRCK(0, "3/12"), id3.TPOS(0, "1/2"), id3.TCOM(1, ["Ж", "B"]),
        id3.COMM(1, "deu", "", "Grüße"), id3.USLT(3, "eng", "", LYRICS), id3.POPM("someone", 196, 7),
        id3.TXXX(3, "Mood", ["ruhig", "静か"]), id3.APIC(0, "image/png", 3, "", cover),
        id3.APIC(1, "image/png", 4, "Rückseite 裏", cover[::-1]), id3.PRIV("owner", b"\xff\x00secret"),
    ]:
        tag.add(frame)
    if version == 3:
        tag.update_to_v23()
    tag.save(path, v1=2, v2_version=version)   # with an ID3v1 tag


def write_ape(path, cover):
    tag = apev2.APEv2()
    tag["Title"] = "Песня"
    tag["Artist"] = ["Ärzte", "東京"]
    tag["Track"] = "3/12"
    tag["Rating"] = "3.5"
    tag["Lyrics"] = LYRICS
    tag["Cover Art (Front)"] = apev2.APEValue(b"cover.png\0" + cover, apev2.BINARY)
    tag["Cover Art (Back)"] = apev2.APEValue(b"back.png\0" + cover[::-1], apev2.BINARY)
    tag["Link"] = apev2.APEValue("http://example.org/", apev2.EXTERNAL)
    tag.save(path)


def write_ogg(path, cover):
    file = mutagen.File(path)
    file["title"] = "Песня"
    file["artist"] = ["Ärzte", "東京"]
    file["tracknumber"] = "3"
    file["tracktotal"] = "12"
    file["date"] = "2004-05-12"
    file["rating"] = "3.5"
    file["lyrics"] = LYRICS
    pictures = []
    for kind, description, data in [(3, "", cover), (4, "Rückseite 裏", cover[::-1])]:
        picture = flac.Picture()
        picture.type, picture.desc, picture.mime, picture.data = kind, description, "image/png", data
        pictures.append(base64.b64encode(picture.write()).decode())
    file["metadata_block_picture"] = pictures
    file.save()


def main(command, path, kind):
    with open("cover.png", "rb") as file:
        cover = file.read()
    if kind in ("3", "4"):
        write_id3(path, int(kind), cover) if command == "write" else read_id3(path)
    elif kind == "ape":
        write_ape(path, cover) if command == "write" else read_ape(path)
    else:
        write_ogg(path, cover) if command == "write" else read_ogg(path)


main(*sys.argv[1:])
