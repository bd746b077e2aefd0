"""Writes the pictures in the tags of an audio file to picture-1, picture-2 … and prints the MIME type of each, as far
as the format stores one."""

import base64
import sys

import mutagen
from mutagen.flac import Picture


def pictures(path):
    file = mutagen.File(path)
    for picture in getattr(file, "pictures", []):
        yield picture.mime, picture.data
    for name, value in (file.tags or {}).items():
        if name.startswith("APIC"):
            yield value.mime, value.data
        elif name == "covr":
            for cover in value:
                yield {13: "image/jpeg", 14: "image/png"}.get(cover.imageformat), bytes(cover)
        elif name.lower() == "metadata_block_picture":
            for text in value:
                picture = Picture(base64.b64decode(text))
                yield picture.mime, picture.data
        elif name.lower().startswith("cover art ("):
            file_name, _, data = value.value.partition(b"\0")
            yield file_name.decode(), data


for number, (kind, data) in enumerate(pictures(sys.argv[1]), 1):
    with open("picture-%d" % number, "wb") as output:
        output.write(data)
    print(kind)
