"""Serves a folder as the desktop's file manager (gvfs) does for network shares, until it is unmounted.

    network_folder.py SERVED-FOLDER MOUNT-POINT
"""
import errno
import os
import sys

import fusepy


class NetworkFolder(fusepy.Operations):
    """A file can be written only through the handle that created it, and only until it is read."""

    def __init__(self):
        self.created = {}   # handles by path
        self.readers = set()

    def __call__(self, name, path, *arguments):
        return getattr(self, name)(sys.argv[1] + path, *arguments)

    def getattr(self, path, handle=None):
        status = os.lstat(path)
        return {key: getattr(status, key) for key in dir(status) if key.startswith("st_") and key != "st_ino"}

    def readdir(self, path, handle):
        return [".", "..", *os.listdir(path)]

    def open(self, path, flags):
        if flags & os.O_ACCMODE != os.O_RDONLY and path not in self.created:
            self.refuse()
        handle = os.open(path, flags)
        self.readers |= {handle, self.created.get(path)}
        return handle

    def create(self, path, mode, info=None):
        self.created[path] = os.open(path, os.O_RDWR | os.O_CREAT | os.O_EXCL, mode)
        return self.created[path]

    def read(self, path, size, offset, handle):
        self.readers.add(handle)
        return os.pread(handle, size, offset)

    def write(self, path, data, offset, handle):
        if handle in self.readers:
            self.refuse()
        return os.pwrite(handle, data, offset)

    def release(self, path, handle):
        self.readers.discard(handle)
        if self.created.get(path) == handle:
            del self.created[path]
        os.close(handle)

    def rename(self, path, new):
        os.rename(path, sys.argv[1] + new)

    def refuse(self, *arguments):
        raise fusepy.FuseOSError(errno.ENOTSUP)

    chmod = chown = truncate = link = symlink = setxattr = refuse
    unlink, mkdir, rmdir = map(staticmethod, (os.unlink, os.mkdir, os.rmdir))
    utimens = staticmethod(lambda path, times=None: os.utime(path, times))


fusepy.FUSE(NetworkFolder(), sys.argv[2], big_writes=True)
