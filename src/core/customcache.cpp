/*
 * Keeps byte strings under a kind and a text key, and 32-bit numbers under 64-bit keys, in maps
 * that mirror the cache files named custom. The constructor fills the maps from the files, or
 * starts with new files when the old ones are not valid or do not load. Lookups are answered from
 * memory alone, while a change goes to the files first and then to the maps. dataSize_ ties the
 * two together: it is the end of the value data, where the next value goes, and during loading the
 * offset of the value being read.
 */
#include "core/customcache.h"

#include "core/rendererdevice.h"
#include "foundation/bytebuffer.h"
#include "foundation/errors.h"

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

}  // namespace

CDBCustom::CDBCustom(const RendererDevice& device, IVfs& vfs) {
    if (areCachesValid(vfs)) {
        files_ = std::make_unique<CacheFiles>(vfs, "custom", false);
        if (load(device)) return;
        device.log("The shader caches are damaged", 3);
        // A load that fails half-way leaves entries behind, so the maps and dataSize_ go back to
        // empty; otherwise the new files would start with offsets that belong to the old ones.
        files_.reset();
        kinds_.clear();
        numbers_.clear();
        dataSize_ = 0;
    }
    removeCaches(vfs);
    files_ = std::make_unique<CacheFiles>(vfs, "custom", true);
    device.log("Created new database custom", 1);
}

// False when the files do not fit together.
bool CDBCustom::load(const RendererDevice& device) {
    const std::string data = files_->readData(0, files_->dataSize());
    uint32_t count = 0;
    bool whole = true;
    files_->readRecords([&](BinaryReader& reader) {
        const uint32_t tag = reader.readValue<uint32_t>();
        const bool isNumber = tag & numberTag;
        const uint64_t number = isNumber ? reader.readValue<uint64_t>() : 0;
        const std::string key = isNumber ? std::string() : reader.readString();
        const uint32_t length = reader.readValue<uint32_t>();
        // dataSize_ never passes data.size(), so the subtraction cannot wrap. A number must be
        // exactly four bytes long, as the memcpy below relies on it. Once one record fails, whole
        // stays false and the later ones are not stored.
        whole = whole && length <= data.size() - dataSize_ && (!isNumber || length == sizeof(uint32_t));
        if (!whole) return;

        const std::string_view value = std::string_view(data).substr(dataSize_, length);
        Values& values = kinds_[isNumber ? numberKind : tag];
        if (isNumber) {
            // The offset is kept so that setNumber can later overwrite these four bytes in place.
            Number& entry = numbers_[number] = {0, dataSize_};
            std::memcpy(&entry.value, value.data(), sizeof entry.value);
        } else {
            values.insert_or_assign(key, std::string(value));
        }
        // Records carry no offset, so it is summed up: values of 10, 4 and 6 bytes lie at 0, 10
        // and 14.
        dataSize_ += length;
        ++count;
    });
    if (whole)
        device.log("Opened existing database custom (" + std::to_string(kinds_.size()) + " dbs, " +
                       std::to_string(count) + " entries)",
                   1);
    return whole;
}

// The pointer leads to the string in the map itself, so replacing the entry later changes what it
// shows. Null means that there is no such entry.
const std::string* CDBCustom::find(uint32_t kind, std::string_view key) const {
    const auto values = kinds_.find(kind);
    if (values == kinds_.end()) return nullptr;
    const auto found = values->second.find(key);
    return found == values->second.end() ? nullptr : &found->second;
}

// Null here means that the key is taken and nothing was written, the reverse of what null means
// from find.
const std::string* CDBCustom::addEntry(uint32_t kind, std::string_view key, std::string_view value) {
    return find(kind, key) ? nullptr : replaceEntry(kind, key, value);
}

// Of several records with one key the last one counts.
const std::string* CDBCustom::replaceEntry(uint32_t kind, std::string_view key, std::string_view value) {
    // The kind must leave the top bit clear, or load would take the record for a number. The bytes
    // of a replaced value stay in the data file, as later offsets count on them.
    CByteBuffer record;
    record.writeValue<uint32_t>(kind);
    record.writeString(key);
    record.writeValue<uint32_t>(value.size());
    append(value, record.bytes);
    return &kinds_[kind].insert_or_assign(std::string(key), std::string(value)).first->second;
}

// The first version asked for gets 1, the next new one 2, and a known one gets its old number
// again. The counter moves on before the version is stored, so if the second write throws, a
// number is skipped and not given twice.
uint32_t CDBCustom::getShortIdentifier(uint64_t version) {
    const auto found = numbers_.find(version);
    if (found != numbers_.end()) return found->second.value;
    const auto last = numbers_.find(lastShortIdentifier);
    const uint32_t next = last == numbers_.end() ? 1 : last->second.value + 1;
    setNumber(lastShortIdentifier, next);
    setNumber(version, next);
    return next;
}

void CDBCustom::setNumber(uint64_t key, uint32_t value) {
    const std::string_view bytes(reinterpret_cast<const char*>(&value), sizeof value);
    const auto found = numbers_.find(key);
    if (found != numbers_.end()) {
        files_->overwrite(found->second.offset, bytes);
        found->second.value = value;
        return;
    }
    const uint32_t offset = dataSize_;
    CByteBuffer record;
    record.writeValue<uint32_t>(numberTag);
    record.writeValue<uint64_t>(key);
    record.writeValue<uint32_t>(sizeof value);
    append(bytes, record.bytes);
    numbers_[key] = {value, offset};
}

void CDBCustom::append(std::string_view value, std::string_view record) {
    // Keeps every offset within 32 bits, and throws before files, maps or dataSize_ have changed.
    if (value.size() > std::numeric_limits<uint32_t>::max() - dataSize_) throw write_error();
    files_->add(dataSize_, value, record);
    dataSize_ += static_cast<uint32_t>(value.size());
}

}  // namespace renderer
