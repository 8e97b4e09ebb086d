/*
 * Keeps two tables in memory, text values by kind and key and numbers by 64-bit key, and mirrors
 * them in files that other renderers may extend too. Plain lookups use memory alone. A write goes
 * through store, which takes the lock, and as a rule through append, which first reads what others
 * have added, so that dataSize_ is the place for the next value. After the first failure stores_
 * stays false, and changes live in memory only.
 */
#include "shaders/customcache.h"

#include "core/rendererdevice.h"
#include "foundation/bytebuffer.h"
#include "foundation/errors.h"

#include <system.h>

#include <algorithm>
#include <cstring>
#include <limits>

namespace renderer {

namespace {

// A record of the header file:
//   uint32_t tag      the kind of a text key; numberTag for a 64-bit one
//   key               the text with its length in front, or 8 bytes
//   uint32_t length   of the value, which follows that of the record before
constexpr uint32_t numberTag = 0x80000000;
constexpr uint32_t numberKind = 0;

constexpr uint64_t lastShortIdentifier = 0;  // the key of the number given last
constexpr uint32_t largestShortIdentifier = 0x7FFFFFFF;

}  // namespace

CDBCustom::CDBCustom(const RendererDevice& device, IVfs& vfs) : device_(device) {
    bool sound = areCachesValid(vfs);
    // Only a false result of open clears sound. When open throws instead, sound stays true and the
    // files are not removed.
    if (sound) stores_ = tryFiles(device, [&] { sound = open(vfs); });
    if (sound) return;
    files_.reset();
    removeCaches(vfs);
    stores_ = tryFiles(device, [&] {
        files_ = std::make_unique<CacheFiles>(vfs, "custom", true);
        device.log("Created new database custom", LogLevel::information);
    });
}

// False, and nothing known, when the files are damaged.
bool CDBCustom::open(IVfs& vfs) {
    files_ = std::make_unique<CacheFiles>(vfs, "custom", false);
    const auto lock = files_->lock();
    if (!readNewRecords()) {
        device_.log("The shader caches are damaged", LogLevel::error);
        // The records before the damaged one are in the tables already, and the new files must
        // start from nothing.
        kinds_.clear();
        numbers_.clear();
        dataSize_ = 0;
        return false;
    }
    size_t count = numbers_.size();
    for (const auto& [kind, values] : kinds_) count += values.size();
    device_.log("Opened existing database custom (" + std::to_string(kinds_.size()) + " dbs, " + std::to_string(count) +
                    " entries)",
                LogLevel::information);
    return true;
}

bool CDBCustom::store(const std::function<void()>& write) {
    stores_ = stores_ && tryFiles(device_, [&] {
                  const auto lock = files_->lock();
                  write();
              });
    return stores_;
}

// False when the files do not fit together.
bool CDBCustom::readNewRecords() {
    if (files_->dataSize() < dataSize_) return false;
    // Only the part not seen yet. With dataSize_ at 100 and a file of 130 bytes, records of
    // lengths 20 and 10 have their values at 0 and 20 in data, which is 100 and 120 in the file.
    const std::string data = files_->readData(dataSize_, files_->dataSize() - dataSize_);
    size_t position = 0;
    bool whole = true;
    files_->readNewRecords([&](BinaryReader& reader) {
        const uint32_t tag = reader.readValue<uint32_t>();
        const bool isNumber = tag & numberTag;
        const uint64_t number = isNumber ? reader.readValue<uint64_t>() : 0;
        const std::string key = isNumber ? std::string() : reader.readString();
        const uint32_t length = reader.readValue<uint32_t>();
        // The subtraction cannot wrap, since position moves only by lengths that passed this test.
        // After a failure the remaining records are still parsed, but none is taken over.
        whole = whole && length <= data.size() - position && (!isNumber || length == sizeof(uint32_t));
        if (!whole) return;

        const std::string_view value = std::string_view(data).substr(position, length);
        Values& values = kinds_[isNumber ? numberKind : tag];
        if (isNumber) {
            // The absolute place is kept along with the number, because setNumber overwrites a
            // known one there.
            Number& entry = numbers_[number] = {0, dataSize_};
            std::memcpy(&entry.value, value.data(), sizeof entry.value);
            whole = entry.value < largestShortIdentifier;  // another one must follow
        } else if (std::string& known = values[key]; known != value) {
            known = value;  // an equal one, of another renderer, must not move what somebody reads
        }
        position += length;
        dataSize_ += length;
    });
    return whole;
}

const std::string* CDBCustom::find(uint32_t kind, std::string_view key) const {
    const auto values = kinds_.find(kind);
    if (values == kinds_.end()) return nullptr;
    const auto found = values->second.find(key);
    // Growth of the map does not move its elements, so the pointer outlasts later insertions.
    return found == values->second.end() ? nullptr : &found->second;
}

const std::string* CDBCustom::addEntry(uint32_t kind, std::string_view key, std::string_view value) {
    return find(kind, key) ? nullptr : replaceEntry(kind, key, value);
}

// Of several records with one key the last one counts.
const std::string* CDBCustom::replaceEntry(uint32_t kind, std::string_view key, std::string_view value) {
    CByteBuffer record;
    record.writeValue<uint32_t>(kind);
    record.writeString(key);
    record.writeValue<uint32_t>(value.size());
    // The result is left aside on purpose: the table below takes the value even when the files do
    // not.
    store([&] { append(value, record.bytes); });
    return &kinds_[kind].insert_or_assign(std::string(key), std::string(value)).first->second;
}

const CDBCustom::Number* CDBCustom::findNumber(uint64_t key) const {
    const auto found = numbers_.find(key);
    return found == numbers_.end() ? nullptr : &found->second;
}

uint32_t CDBCustom::getShortIdentifier(uint64_t version) {
    if (const Number* known = findNumber(version)) return known->value;
    const bool stored = store([&] {
        if (!readNewRecords()) throw write_error();
        // Another renderer may have numbered this version since the first look, and both must use
        // the same number.
        if (findNumber(version)) return;
        // The largest of all: another renderer changes the last one in place.
        uint32_t last = 0;
        // Say this renderer holds 3 under lastShortIdentifier, and another has since raised that
        // to 4 in place and added a version with 4. The new record shows the 4 while the copy here
        // still says 3, so the maximum is 4 and 5 is given next.
        for (const auto& [key, number] : numbers_) last = std::max(last, number.value);
        setNumber(lastShortIdentifier, last + 1);
        setNumber(version, last + 1);
    });
    if (!stored) {
        uint32_t number = unstoredNumber(version);
        // Two versions with one number would share the keys of their shaders, so a number in use
        // is passed over.
        while (std::ranges::any_of(numbers_, [&](const auto& entry) { return entry.second.value == number; }))
            number = unstoredNumber(number + 1);
        // The offset 0 is no real place. Nothing is overwritten through it, as stores_ is false
        // from here on.
        numbers_[version] = {number, 0};
    }
    return findNumber(version)->value;
}

void CDBCustom::setNumber(uint64_t key, uint32_t value) {
    const std::string_view bytes(reinterpret_cast<const char*>(&value), sizeof value);
    if (const Number* known = findNumber(key)) {
        files_->overwrite(known->offset, bytes);
        numbers_[key].value = value;
        return;
    }
    CByteBuffer record;
    record.writeValue<uint32_t>(numberTag);
    record.writeValue<uint64_t>(key);
    record.writeValue<uint32_t>(sizeof value);
    const uint32_t offset = append(bytes, record.bytes);
    numbers_[key] = {value, offset};
}

uint32_t CDBCustom::append(std::string_view value, std::string_view record) {
    // Reading comes first because it moves dataSize_, which the size test and the offset then use.
    // Offsets have 32 bits, so the values together may not outgrow that.
    if (!readNewRecords() || value.size() > std::numeric_limits<uint32_t>::max() - dataSize_) throw write_error();
    const uint32_t offset = dataSize_;
    files_->add(offset, value, record);
    // Counted only after add has returned, so a failed write does not shift the place of the next
    // value.
    dataSize_ += static_cast<uint32_t>(value.size());
    return offset;
}

}  // namespace renderer
