/*
 * Keeps caches on disk across runs and decides whether those found there can still be used.
 * CacheFiles holds two streams, one for values and one for the records about them, and headerSize_
 * marks how far the records are known. Because add writes its record at that mark, readNewRecords
 * has to come first. The functions at the end treat the folder as a whole, with a version file
 * that tells whether its content fits this build.
 */
#include "shaders/cachefiles.h"

#include "core/rendererdevice.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"

#include <system.h>

#include <algorithm>
#include <cstring>

namespace renderer {

extern const char shaderVersion[];  // written by the build: cmake/shaderversion.cmake

namespace {

constexpr char16_t versionFile[] = u"cache/version";

// Empty where the host has no files of the system.
std::filesystem::path nativePathOf(IVfs& vfs, const WText& path) {
    WText result;
    CSafeStringW holder(result);
    vfs.getNativePath(path.c_str(), &holder);
    return platform::nativePath(result);
}

// A file that nobody may write to, as in a folder that was installed with the program.
class ReadOnlyStream final : public IVfsStream {
public:
    explicit ReadOnlyStream(std::string bytes) : bytes_(std::move(bytes)) {}

    void* query(uint32_t) override { return nullptr; }
    uint32_t read(void* buffer, uint32_t size, bool*) override { return stream_.read(buffer, size); }
    bool write(const void*, uint32_t) override { return false; }
    // The difference may wrap, and the cast makes it negative again: from 10 to 4 it becomes -6, a
    // skip backwards.
    bool seek(uint32_t position) override { return stream_.skip(static_cast<int32_t>(position - stream_.tell())); }
    uint32_t tell() override { return stream_.tell(); }
    uint32_t size() override { return static_cast<uint32_t>(bytes_.size()); }
    bool flush() override { return false; }

private:
    // Has to be declared before stream_, which is built on these bytes.
    const std::string bytes_;
    CMemoryReadStream stream_{bytes_};
};

}  // namespace

CacheFiles::CacheFiles(IVfs& vfs, std::string name, bool anew) : vfs_(vfs), name_(std::move(name)) {
    // If just one file is missing, the other is started over as well, since records and values are
    // of no use without each other.
    created_ = anew || !vfs.exists(path(".hdr").c_str()) || !vfs.exists(path(".dat").c_str());
    header_ = open(".hdr", " header file", created_);
    data_ = open(".dat", " data file", created_);
}

WText CacheFiles::path(const char* extension) const {
    return u"cache/" + latin1ToWide(name_ + extension);
}

CacheFiles::Stream CacheFiles::open(const char* extension, const char* what, bool anew) const {
    const WText file = path(extension);
    Stream stream(vfs_.openStream(file.c_str(), anew));
    // Only an existing file can fall back to a copy in memory. Reading works as usual, but writing
    // fails, and what others add to the file later does not show up.
    if (!stream && !anew)
        if (const ReleasePtr<IVfsReader> reader{vfs_.openReader(file.c_str())})
            stream.reset(new ReadOnlyStream(fileToMemory(*reader)));
    if (!stream) throw InitError((anew ? "can't create database " : "can't open database ") + name_ + what);
    return stream;
}

std::unique_ptr<platform::FileLock> CacheFiles::lock() const {
    return std::make_unique<platform::FileLock>(nativePathOf(vfs_, path(".dat")));
}

void CacheFiles::readNewRecords(const std::function<void(BinaryReader&)>& readRecord) {
    const uint32_t size = header_->size();
    if (size <= headerSize_) return;
    const std::string bytes = read(*header_, headerSize_, size - headerSize_);
    CMemoryReadStream stream(bytes);
    CStreamReader reader(stream);
    // Counts the bytes up to the end of the last whole record. If 50 new bytes hold two records of
    // 20 and a rest of 10, the third call throws with this at 40, and the rest is cut off. Each
    // call must consume something, or the loop would not end.
    uint32_t whole = 0;
    try {
        while (whole < bytes.size()) {
            readRecord(reader);
            whole = stream.tell();
        }
        headerSize_ += whole;
    } catch (const read_error&) {
        headerSize_ += whole;
        cutHeader();
    }
}

// What is added next may be shorter than the rest of a record that is cut off, so the rest has to go.
void CacheFiles::cutHeader() {
    // Must be read while the stream is still open, as the file is then written again from its
    // start.
    const std::string bytes = read(*header_, 0, headerSize_);
    header_.reset();
    const ReleasePtr<IVfsWriter> writer(vfs_.openWriter(path(".hdr").c_str()));
    if (!writer) throw write_error();
    memoryToFile(*writer, bytes);
    header_ = open(".hdr", " header file", false);
}

std::string CacheFiles::read(IVfsStream& stream, uint32_t offset, uint32_t size) {
    const uint32_t available = stream.size();
    // Subtracting avoids a sum that could wrap: with 100 bytes available, offset 90 and size 20
    // fail because 20 is more than 10. The check also comes before the memory is reserved, so a
    // damaged size cannot ask for gigabytes.
    if (offset > available || size > available - offset) throw read_error();
    std::string bytes(size, 0);
    if (!stream.seek(offset) || stream.read(bytes.data(), size, nullptr) != size) throw read_error();
    return bytes;
}

// The value comes first: a record must never speak of something that is not there.
void CacheFiles::add(uint32_t offset, std::string_view value, std::string_view record) {
    // The mark must be the true end of the header file here, so new records have to be read under
    // the same lock; otherwise this would write over those of another process.
    write(*data_, offset, value);
    write(*header_, headerSize_, record);
    headerSize_ += static_cast<uint32_t>(record.size());
}

// No record is written, so what the existing one says about the value must still hold.
void CacheFiles::overwrite(uint32_t offset, std::string_view value) {
    write(*data_, offset, value);
}

void CacheFiles::write(IVfsStream& stream, uint32_t offset, std::string_view bytes) {
    // Once failed_ is set, the stream is not touched again and each later call throws at once. The
    // flush belongs to success, so add starts on the record only after the value has been flushed.
    failed_ = failed_ || !stream.seek(offset) || !stream.write(bytes.data(), static_cast<uint32_t>(bytes.size())) ||
              !stream.flush();
    if (failed_) throw write_error();
}

// Only runtime_error and what derives from it is caught; others, such as bad_alloc, go on to the
// caller.
bool tryFiles(const RendererDevice& device, const std::function<void()>& use) {
    try {
        use();
        return true;
    } catch (const std::runtime_error& error) {
        device.log(std::string("New shaders can't be stored: ") + error.what(), LogLevel::error);
        return false;
    }
}

bool areCachesValid(IVfs& vfs) {
    const ReleasePtr<IVfsReader> version(vfs.openReader(versionFile));
    if (!version && vfs.exists(versionFile)) throw CacheFiles::InitError("can't open cache/version");
    // The whole content has to match, so a single extra byte makes the caches invalid.
    if (!version || fileToMemory(*version) != shaderVersion) return false;
    return std::ranges::all_of(
        std::initializer_list<const WChar*>{u"cache/custom.hdr", u"cache/custom.dat", u"cache/vs1_1.db",
                                            u"cache/vs2_0.db", u"cache/vs3_0.db", u"cache/ps2_0.db", u"cache/ps3_0.db"},
        [&](const WChar* path) { return vfs.exists(path); });
}

void removeCaches(IVfs& vfs) {
    // Databases may have left files of their own beside them.
    for (const WChar* pattern : {u"custom.*", u"effects*", u"vs*", u"ps*"}) {
        const ReleasePtr<IVfsFileList> files(vfs.list(u"cache", pattern));
        for (uint32_t i = 0; files && i < files->count(); ++i) {
            WText name;
            CSafeStringW holder(name);
            files->getName(i, &holder);
            if (!vfs.remove((u"cache/" + name).c_str())) throw CacheFiles::InitError("can't remove old shader caches");
        }
    }
    // Where it cannot be written, the next start makes them anew again.
    const ReleasePtr<IVfsWriter> version(vfs.openWriter(versionFile));
    // Comes after the removals, so one that throws leaves no new version beside old files. The
    // closing zero is left out, as areCachesValid would take it for an extra byte.
    if (version && version->write(shaderVersion, static_cast<uint32_t>(std::strlen(shaderVersion)))) version->flush();
}

void giveUpCaches(IVfs& vfs) {
    // Without this file areCachesValid returns false, while the caches themselves stay where they
    // are.
    vfs.remove(versionFile);
}

std::string cacheFolder(IVfs& vfs) {
    return nativePathOf(vfs, u"cache").string();
}

std::unique_ptr<platform::FileLock> lockCaches(IVfs& vfs) {
    const std::filesystem::path folder = nativePathOf(vfs, u"cache");
    // When it cannot be made, the first cache says so.
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    return std::make_unique<platform::FileLock>(folder);
}

}  // namespace renderer
