#pragma once

#include "foundation/binarystreams.h"
#include "norvane/host.h"

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>

namespace platform {
class FileLock;
}

namespace renderer {

class RendererDevice;

// The two files of a cache that outlives the process: values one behind the other in the data file, and for each a
// record in the header file that tells its key. Both only grow. A process that ends in the middle of adding something
// leaves at most a record that is cut off, and the next start removes it.
class CacheFiles {
public:
    struct InitError : std::runtime_error {
        using runtime_error::runtime_error;
    };

    // Opens cache/<name>.hdr and .dat, or creates both when one is missing or `anew` is set.
    CacheFiles(IVfs& vfs, std::string name, bool anew);

    bool created() const { return created_; }

    // Another renderer may use the same files. Whoever reads the new records, and then perhaps adds something, does
    // both within one lock.
    std::unique_ptr<platform::FileLock> lock() const;

    // Calls `readRecord` for each record of the header that was not read or added yet: at the start, and before each
    // adding. One that is cut off raises read_error there.
    void readNewRecords(const std::function<void(BinaryReader&)>& readRecord);

    uint32_t dataSize() const { return data_->size(); }
    // Raises read_error when the file does not hold so much.
    std::string readData(uint32_t offset, uint32_t size) const { return read(*data_, offset, size); }

    // These raise write_error. After that nothing more can be added in this run.
    void add(uint32_t offset, std::string_view value, std::string_view record);
    void overwrite(uint32_t offset, std::string_view value);

private:
    using Stream = ReleasePtr<IVfsStream>;

    Stream open(const char* extension, const char* what, bool anew) const;
    WText path(const char* extension) const;
    void cutHeader();
    static std::string read(IVfsStream& stream, uint32_t offset, uint32_t size);
    void write(IVfsStream& stream, uint32_t offset, std::string_view bytes);

    IVfs& vfs_;
    std::string name_;
    bool created_;
    Stream header_;
    Stream data_;
    uint32_t headerSize_ = 0;  // of the records that are known
    bool failed_ = false;
};

// Whether `use`, which does something with the files of a cache, succeeds. If not, the log tells why: what is new then
// has to stay in memory.
bool tryFiles(const RendererDevice& device, const std::function<void()>& use);

// All caches refer to each other by small numbers, which count from 1 in a new file. One that is missing, or that
// another version of the shader compiler has written, makes all others wrong. These throw InitError when nobody can
// tell, or when old files cannot be removed: then none of them may be used.
bool areCachesValid(IVfs& vfs);
void removeCaches(IVfs& vfs);
// The next start makes them anew.
void giveUpCaches(IVfs& vfs);

// The number of something that could not be stored, by a hash of its content. Caches may still store records that name
// it: in a later run it leads to the same content or to nothing. What is stored has smaller numbers.
constexpr uint32_t firstUnstoredNumber = 0x80000000;
constexpr uint32_t unstoredNumber(uint64_t hash) {
    return firstUnstoredNumber | static_cast<uint32_t>(hash ^ hash >> 32);
}

// Where they lie on the disk. Empty where the host's files are not on one.
std::string cacheFolder(IVfs& vfs);

// Whoever may be the first to open a cache holds this lock of their folder: of two renderers that create it together,
// one would empty the files that the other already fills.
std::unique_ptr<platform::FileLock> lockCaches(IVfs& vfs);

}  // namespace renderer
