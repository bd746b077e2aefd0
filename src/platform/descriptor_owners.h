#pragma once

#include <utility>

// Owners of file descriptors, which close them at the end of their lifetime. The destructors keep errno,
// because it often holds the reason why a function returns early.

class clFD
{
public:
    clFD() = default;   // owns none
    explicit clFD(int descriptor) : descriptor_(descriptor) {}
    clFD(clFD &&other) noexcept : descriptor_(other.detach()) {}
    clFD &operator=(clFD &&other) noexcept;
    ~clFD();

    // Owns none if the descriptor can't be duplicated. A duplicate is closed on exec, and never gets the
    // numbers 0 to 2.
    static clFD dupOf(int descriptor);

    int fd() const { return descriptor_; }   // -1 if it owns none
    bool isOpen() const { return descriptor_ >= 0; }
    void setNonBlocking();
    int detach() { return std::exchange(descriptor_, -1); }   // the caller becomes the owner
    bool close();   // false if the file system reports only now that written data was lost

private:
    int descriptor_ = -1;
};

class clPipe
{
public:
    clPipe() = default;   // without ends
    clPipe(clFD readEnd, clFD writeEnd) : read_(std::move(readEnd)), write_(std::move(writeEnd)) {}

    // The ends are closed on exec, and never get the numbers 0 to 2. Without ends on failure, with the reason
    // in errno.
    static clPipe newPipe();

    int fdRead() const { return read_.fd(); }
    int fdWrite() const { return write_.fd(); }
    bool isOpen() const { return read_.isOpen() && write_.isOpen(); }
    void setNonBlocking();
    void closeRead() { read_.close(); }
    void closeWrite() { write_.close(); }
    clFD detachRead() { return std::move(read_); }
    clFD detachWrite() { return std::move(write_); }

private:
    clFD read_;
    clFD write_;
};
