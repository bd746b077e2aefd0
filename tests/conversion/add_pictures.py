"""Adds a front and a back cover to an audio file: add_pictures.py FILE FRONT BACK"""

import base64
import sys

import mutagen
from mutagen.apev2 import BINARY, APEValue
from mutagen.flac import Picture
from mutagen.id3 import APIC
from mutagen.mp4 import MP4Cover

path, *names = sys.argv[1:]
file = mutagen.File(path)
if file.tags is None:
    file.add_tags()
pictures = []
for kind, name in zip((3, 4), names):
    picture = Picture()
    picture.type, picture.mime = kind, "image/" + name.split(".")[1].replace("jpg", "jpeg")
    with open(name, "rb") as data:
        picture.data = data.read()
    pictures.append(picture)

if path.endswith(".flac"):
    for picture in pictures:
        file.add_picture(picture)
elif path.endswith(".ogg"):
    file["metadata_block_picture"] = [base64.b64encode(picture.write()).decode() for picture in pictures]
elif path.endswith(".m4a"):
    file["covr"] = [MP4Cover(picture.data) for picture in pictures]
elif path.endswith(".wv"):
    for key, picture in zip(("Front", "Back"), pictures):
        file["Cover Art (%s)" % key] = APEValue(key.encode() + b"\0" + picture.data, BINARY)
else:
    for picture in pictures:
        file.tags.add(APIC(encoding=3, mime=picture.mime, type=picture.type, desc="", data=picture.data))
file.save()
