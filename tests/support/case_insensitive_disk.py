"""Serves a folder as a case-insensitive disk until it is unmounted.

    case_insensitive_disk.py SERVED-FOLDER MOUNT-POINT [IMAGE]

With an image, the disk looks as if ntfs-3g had mounted it.
"""
import errno
import os
import sys

import fusepy


class CaseInsensitiveDisk(fusepy.Operations):
    def __call__(self, name, path, *arguments):
        return getattr(self, name)(self.find(path), *arguments)

    @staticmethod
    def find(path):
        """Returns the path of the file whose name differs at most in case."""
        found = sys.argv[1]
        for name in filter(None, path.split("/")):
            known = os.listdir(found) if os.path.isdir(found) else []
            found += "/" + next((other for other in known if other.lower() == name.lower()), name)
        return found

    def getattr(self, path, handle=None):
        status = os.lstat(path)
        return {key: getattr(status, key) for key in dir(status) if key.startswith("st_") and key != "st_ino"}

    def readdir(self, path, handle):
        return [".", "..", *os.listdir(path)]

    def create(self, path, mode, info=None):
        return os.open(path, os.O_RDWR | os.O_CREAT, mode)

    def read(self, path, size, offset, handle):
        return os.pread(handle, size, offset)

    def write(self, path, data, offset, handle):
        return os.pwrite(handle, data, offset)

    def truncate(self, path, length, handle=None):
        os.truncate(path, length)

    def rename(self, path, new):
        """Like most such disks, does nothing if the new name differs only in case."""
        if self.find(new) != path:
            os.replace(path, self.find(new))

    def link(self, path, source):
        raise fusepy.FuseOSError(errno.EPERM)

    def release(self, path, handle):
        os.close(handle)

    open, unlink, mkdir, rmdir, chmod = map(staticmethod, (os.open, os.unlink, os.mkdir, os.rmdir, os.chmod))
    utimens = staticmethod(lambda path, times=None: os.utime(path, times))


fusepy.FUSE(CaseInsensitiveDisk(), sys.argv[2], big_writes=True, entry_timeout=0, negative_timeout=0,
            fsname=(sys.argv + ["folder"])[3])
