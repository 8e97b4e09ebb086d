/*
 * Keeps a cache as two files: the header holds records, the data file the values they describe.
 * Existing records have to pass through readRecords before add is called, because that moves
 * headerSize_ to the end of the last whole record, where add appends. Two free functions decide by
 * a version file whether the caches on disk still fit, and clear them if not.
 */
#include "core/cachefiles.h"

#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "shaderversion.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr char16_t versionFile[] = u"cache/version";

}  // namespace

CacheFiles::CacheFiles(IVfs& vfs, std::string name, bool anew) : vfs_(vfs), name_(std::move(name)) {
    // One file is useless without the other, so if either is missing both are created anew.
    created_ = anew || !vfs.exists(path(".hdr").c_str()) || !vfs.exists(path(".dat").c_str());
    header_ = open(".hdr", " header file", created_);
    data_ = open(".dat", " data file", created_);
}

WText CacheFiles::path(const char* extension) const {
    return u"cache/" + latin1ToWide(name_ + extension);
}

CacheFiles::Stream CacheFiles::open(const char* extension, const char* what, bool anew) const {
    Stream stream(vfs_.openStream(path(extension).c_str(), anew));
    if (!stream) throw InitError((anew ? "can't create database " : "can't open database ") + name_ + what);
    return stream;
}

// headerSize_ advances only after a record was read completely. With records of 40 bytes and a
// header of 100, it stops at 80 and the last 20 bytes are cut off. The callback must consume
// something on each call, or the loop would not end.
void CacheFiles::readRecords(const std::function<void(BinaryReader&)>& readRecord) {
    std::string bytes(header_->size(), 0);
    header_->seek(0);
    bytes.resize(header_->read(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr));
    CMemoryReadStream stream(bytes);
    CStreamReader reader(stream);
    try {
        while (headerSize_ < bytes.size()) {
            readRecord(reader);
            headerSize_ = stream.tell();
        }
    } catch (const read_error&) {
        // What is added next may be shorter than the rest of this record, so the rest has to go.
        header_.reset();
        // The file is written again with just its whole records, then opened as a stream once more
        // for later additions.
        const std::unique_ptr<IVfsWriter, ReleaseGeneric> writer(vfs_.openWriter(path(".hdr").c_str()));
        if (!writer) throw write_error();
        memoryToFile(*writer, std::string_view(bytes).substr(0, headerSize_));
        header_ = open(".hdr", " header file", false);
    }
}

std::string CacheFiles::readData(uint32_t offset, uint32_t size) const {
    // Compared by subtraction because a sum could wrap: offset 10 with size 0xFFFFFFFF would add
    // up to 9 and pass.
    if (offset > dataSize() || size > dataSize() - offset) throw read_error();
    std::string bytes(size, 0);
    if (!data_->seek(offset) || data_->read(bytes.data(), size, nullptr) != size) throw read_error();
    return bytes;
}

// The value comes first: a record must never speak of something that is not there.
void CacheFiles::add(uint32_t offset, std::string_view value, std::string_view record) {
    write(*data_, offset, value);
    write(*header_, headerSize_, record);
    // Reached only when both writes succeeded, so a failed record is not counted.
    headerSize_ += static_cast<uint32_t>(record.size());
}

void CacheFiles::overwrite(uint32_t offset, std::string_view value) {
    write(*data_, offset, value);
}

void CacheFiles::write(IVfsStream& stream, uint32_t offset, std::string_view bytes) {
    // A failure is remembered: later writes throw without touching the files, so nothing is
    // appended after a record that may be incomplete. The flush hands over the value before its
    // record is written.
    failed_ = failed_ || !stream.seek(offset) || !stream.write(bytes.data(), static_cast<uint32_t>(bytes.size())) ||
              !stream.flush();
    if (failed_) throw write_error();
}

bool areCachesValid(IVfs& vfs) {
    const std::unique_ptr<IVfsReader, ReleaseGeneric> version(vfs.openReader(versionFile));
    // A missing version file counts like a wrong one. A matching version alone is not enough
    // either, since the listed files must exist too.
    if (!version || fileToMemory(*version) != shaderVersion) return false;
    return std::ranges::all_of(
        std::initializer_list<const WChar*>{u"cache/custom.hdr", u"cache/custom.dat", u"cache/vs1_1.db",
                                            u"cache/vs2_0.db", u"cache/vs3_0.db", u"cache/ps2_0.db", u"cache/ps3_0.db"},
        [&](const WChar* path) { return vfs.exists(path); });
}

void removeCaches(IVfs& vfs) {
    // Databases may have left files of their own beside them.
    for (const WChar* pattern : {u"custom.*", u"effects*", u"vs*", u"ps*"}) {
        const std::unique_ptr<IVfsFileList, ReleaseGeneric> files(vfs.list(u"cache", pattern));
        for (uint32_t i = 0; files && i < files->count(); ++i) {
            WText name;
            CSafeStringW holder(name);
            files->getName(i, &holder);
            if (!vfs.remove((u"cache/" + name).c_str())) throw write_error();
        }
    }
    // Written last: if a removal throws, the former version stays on disk, and a mismatch is
    // noticed again next time.
    const std::unique_ptr<IVfsWriter, ReleaseGeneric> version(vfs.openWriter(versionFile));
    if (!version) throw write_error();
    memoryToFile(*version, shaderVersion);
}

}  // namespace renderer
