/*
 * Keeps generated effect passes by key, in a data file of serialized records and a header file of
 * compressed keys with offsets. The index is filled from the header alone; find reads and parses a
 * value when it is first wanted and keeps up to 200 parsed passes, each with its recorded device
 * states. An added pass goes to the files under a lock, after the records of other renderers have
 * been read, or into its entry when storing fails. Entries never move once made, because the
 * index, the loaded passes and the enumeration refer to them by address.
 */
#include "shaders/effectscache.h"

#include "foundation/bytebuffer.h"
#include "foundation/errors.h"
#include "foundation/streams.h"

#include <system.h>

#include <algorithm>

namespace renderer {

namespace {

// Most fields of a key are empty. In the header file a byte of 128 or more stands for several "/", 2 being the least.
constexpr uint8_t runBase = 126;
// That is 129, written as the byte 255.
constexpr size_t longestRun = 0xFF - runBase;

std::string compress(std::string_view key) {
    std::string result;
    for (size_t at = 0; at < key.size();) {
        // At another character the run is 0 and that character is copied. A single "/" is copied
        // too, so "a///b" becomes "a", the byte 129 and "b", and 130 slashes become the byte 255
        // and a plain "/".
        const size_t run = std::min(std::min(key.find_first_not_of('/', at), key.size()) - at, longestRun);
        result += run > 1 ? static_cast<char>(runBase + run) : key[at];
        at += std::max<size_t>(run, 1);
    }
    return result;
}

std::string expand(std::string_view stored) {
    std::string key;
    for (const char character : stored) {
        const uint8_t byte = static_cast<uint8_t>(character);
        // The exact reverse of compress: 129 gives three slashes. A key must therefore hold no
        // bytes of 128 or more of its own.
        byte > runBase + 1 ? key.append(byte - runBase, '/') : key.append(1, character);
    }
    return key;
}

// A value of the data file:
//   uint8_t blendKind, vertexLevel, pixelLevel
//   uint32_t vertexShader, pixelShader
//   uint32_t renderStateCount, samplerStateCount
//   { uint32_t state, value } for each render state
//   { uint8_t sampler, uint32_t state, value } for each sampler state
//   uint32_t programSize, and the program
std::string writeRecord(const EffectRecord& record) {
    CByteBuffer buffer;
    for (const uint8_t byte : {record.blendKind, record.vertexLevel, record.pixelLevel})
        buffer.writeValue<uint8_t>(byte);
    buffer.writeValue<uint32_t>(record.vertexShader);
    buffer.writeValue<uint32_t>(record.pixelShader);
    // Both counts precede both lists, and readRecord relies on this order, as nothing in the value
    // marks where a list ends.
    buffer.writeValue<uint32_t>(record.renderStates.size());
    buffer.writeValue<uint32_t>(record.samplerStates.size());
    for (const auto& [state, value] : record.renderStates) {
        buffer.writeValue<uint32_t>(state);
        buffer.writeValue<uint32_t>(value);
    }
    for (const auto& [sampler, state, value] : record.samplerStates) {
        buffer.writeValue<uint8_t>(sampler);
        buffer.writeValue<uint32_t>(state);
        buffer.writeValue<uint32_t>(value);
    }
    buffer.writeValue<uint32_t>(record.program.size());
    buffer.writeBlock(record.program.data(), record.program.size());
    // A member is not moved by a plain return, so without std::move the text would be copied.
    return std::move(buffer.bytes);
}

// Raises read_error for what no pass can be.
EffectRecord readRecord(std::string_view bytes) {
    CMemoryReadStream stream(bytes);
    CStreamReader reader(stream);
    EffectRecord record;
    record.blendKind = reader.readValue<uint8_t>();
    // Levels are limited rather than refused. This keeps the vertex kinds at 0 to 2 and the pixel
    // kinds, which getRecord counts from 3, at 3 and 4.
    record.vertexLevel = std::min<uint8_t>(reader.readValue<uint8_t>(), 2);
    record.pixelLevel = std::min<uint8_t>(reader.readValue<uint8_t>(), 1);
    record.vertexShader = reader.readValue<uint32_t>();
    record.pixelShader = reader.readValue<uint32_t>();
    const uint32_t renderStateCount = reader.readValue<uint32_t>();
    const uint32_t samplerStateCount = reader.readValue<uint32_t>();
    for (uint32_t i = 0; i < renderStateCount; ++i) {
        const auto state = static_cast<D3DRENDERSTATETYPE>(reader.readValue<uint32_t>());
        // A state without a default could not be put back by the block that unset applies.
        if (!hasDefaultRenderState(state)) throw read_error();
        record.renderStates.push_back({state, reader.readValue<uint32_t>()});
    }
    for (uint32_t i = 0; i < samplerStateCount; ++i) {
        const uint8_t sampler = reader.readValue<uint8_t>();
        const auto state = static_cast<D3DSAMPLERSTATETYPE>(reader.readValue<uint32_t>());
        // Direct3D 9 has 16 pixel samplers, 0 to 15. The range of states ends before
        // D3DSAMP_MAXANISOTROPY, so that one and those after it cannot occur in a record.
        if (sampler >= 16 || state < D3DSAMP_ADDRESSU || state > D3DSAMP_MAXMIPLEVEL) throw read_error();
        record.samplerStates.push_back({sampler, state, reader.readValue<uint32_t>()});
    }
    record.program = reader.readString(reader.readValue<uint32_t>());
    return record;
}

// Turns a stored filter into one of Direct3D: 1 for D3DSAMP_MINFILTER gives the minification of
// the device's set 1, 3 gives linear and 4 gives point. Other states pass unchanged. The sets are
// looked up while a block is recorded, so a finished block keeps what they said then.
DWORD samplerValue(const RendererDevice& device, const EffectRecord::SamplerState& entry) {
    const bool ofSet = entry.value < 3;
    const DWORD other = entry.value == 4 ? D3DTEXF_POINT : D3DTEXF_LINEAR;
    switch (entry.state) {
        case D3DSAMP_MAGFILTER: return ofSet ? device.filters(entry.value).magnification : other;
        case D3DSAMP_MINFILTER: return ofSet ? device.filters(entry.value).minification : other;
        case D3DSAMP_MIPFILTER: return ofSet ? device.filters(entry.value).mip : other;
        default: return entry.value;
    }
}

}  // namespace

// States

EffectStates::EffectStates(RendererDevice& device, const EffectRecord& record)
    : device_(device), record_(record), registration_(device, this) {
    // On a lost device both blocks stay null, and apply and unset do nothing until restore is
    // called.
    if (!device_.isDeviceLost()) restore();
}

void EffectStates::apply() const {
    if (apply_) apply_->Apply();
}

void EffectStates::unset() const {
    if (unset_) unset_->Apply();
}

void EffectStates::discard() {
    // Direct3D 9 cannot reset a device while state blocks exist, so both are released and later
    // recorded anew from the record.
    apply_.reset();
    unset_.reset();
}

void EffectStates::restore() {
    IDirect3DDevice9& device = *device_.device();
    apply_ = recordStateBlock(device, [&] {
        for (const auto& [state, value] : record_.renderStates)
            device.SetRenderState(state, state == D3DRS_CULLMODE ? value & ~EffectRecord::mirrored : value);
        for (const EffectRecord::SamplerState& entry : record_.samplerStates)
            device.SetSamplerState(entry.sampler, entry.state, samplerValue(device_, entry));
    });
    unset_ = recordStateBlock(device, [&] {
        for (const auto& [state, value] : record_.renderStates) {
            // The comparison includes the mirrored bit. Plain D3DCULL_NONE (1) and D3DCULL_CW (2)
            // leave D3DCULL_CCW behind; D3DCULL_CCW (3), or any mode joined to mirrored, leaves
            // D3DCULL_CW. The block for apply masks the bit out, as it is no part of a cull mode.
            const DWORD side = value >= D3DCULL_CCW ? D3DCULL_CW : D3DCULL_CCW;
            device.SetRenderState(state, state == D3DRS_CULLMODE ? side : defaultStateFor(state, record_.blendKind));
        }
        for (const auto& [sampler, state, value] : record_.samplerStates)
            device.SetSamplerState(sampler, state, getDefaultSamplerState(device_, state));
    });
}

// The cache

CDBEffects::CDBEffects(RendererDevice& device, IVfs& vfs, const char* profile) : device_(device) {
    const std::string name = std::string("effects") + profile;
    stores_ = tryFiles(device, [&] {
        files_ = std::make_unique<CacheFiles>(vfs, name, false);
        const auto lock = files_->lock();
        if (!files_->created() && !readNewRecords()) {
            device_.log("The cache " + name + " is damaged", LogLevel::error);
            // Records before the damaged one may be in already. The index goes first, since its
            // keys are views of the texts in entries_.
            index_.clear();
            entries_.clear();
            files_ = std::make_unique<CacheFiles>(vfs, name, true);
        }
        device_.log(files_->created()
                        ? "Created new database " + name
                        : "Opened existing database " + name + " (" + std::to_string(entries_.size()) + " entries)",
                    LogLevel::information);
    });
}

// A record of the header file: uint32_t offset of the value, and the compressed key with its length in front. A value
// ends where the next one begins. False when the files do not fit together.
bool CDBEffects::readNewRecords() {
    struct Record {
        uint32_t offset;
        std::string key;
    };
    // Collected first, because a size is known only from the record that follows. Offsets 0, 40
    // and 100 in a data file of 130 bytes give the sizes 40, 60 and 30.
    std::vector<Record> records;
    files_->readNewRecords([&](BinaryReader& reader) {
        const uint32_t offset = reader.readValue<uint32_t>();
        records.push_back({offset, expand(reader.readString())});
    });
    const uint32_t end = files_->dataSize();
    for (size_t i = 0; i < records.size(); ++i) {
        const uint32_t next = i + 1 < records.size() ? records[i + 1].offset : end;
        // Offsets may neither fall nor pass the end. Records before a bad one have been inserted
        // by then, and it is the caller that deals with them.
        if (next < records[i].offset || next > end) return false;
        insert(std::move(records[i].key), records[i].offset, next - records[i].offset);
    }
    return true;
}

// Of several records with one key the last one counts.
CDBEffects::Entry& CDBEffects::insert(std::string key, uint32_t offset, uint32_t size) {
    if (const auto found = index_.find(key); found != index_.end()) {
        found->second->offset = offset;
        found->second->size = size;
        // A text left here would be preferred to the file by read.
        found->second->unstored.clear();
        // The parsed pass is of the old value, so the next find must read again. Whoever still
        // holds it keeps it alive.
        loaded_.remove(found->second);
        return *found->second;
    }
    // A deque leaves its elements in place when it grows at the end. The index needs that, as its
    // key is a view of entry.key, which must not change either.
    Entry& entry = entries_.emplace_back(std::move(key), offset, size);
    index_[entry.key] = &entry;
    return entry;
}

std::shared_ptr<const DBEffectData> CDBEffects::find(std::string_view key) {
    const auto found = index_.find(key);
    return found == index_.end() ? nullptr : read(*found->second);
}

std::shared_ptr<const DBEffectData> CDBEffects::read(const Entry& entry) {
    if (const auto* data = loaded_.find(&entry)) return *data;
    try {
        // An empty text can stand for "in the file" because a written record is never empty:
        // without states and program it still has 23 bytes.
        const std::string value = entry.unstored.empty() ? files_->readData(entry.offset, entry.size) : entry.unstored;
        auto data = std::make_shared<const DBEffectData>(device_, readRecord(value));
        // When the pass is dropped from here later, only this share of it goes; a caller that
        // holds one can go on drawing.
        loaded_.add(&entry, data);
        return data;
    } catch (const read_error&) {
        // The entry stays, and the null makes the caller generate the pass again; adding that
        // replaces the entry's value.
        device_.log("can't read database entry", LogLevel::shaderError);
        return nullptr;
    }
}

void CDBEffects::add(std::string_view key, const EffectRecord& record) {
    device_.log("New effect: " + std::string(key), LogLevel::statistics);
    std::string value = writeRecord(record);
    stores_ = stores_ && tryFiles(device_, [&] {
                  const auto lock = files_->lock();
                  // Others may have added values since the last look. Their records must be taken
                  // in before this one, as sizes follow from the order of the offsets.
                  if (!readNewRecords()) throw write_error();
                  const uint32_t offset = files_->dataSize();
                  CByteBuffer header;
                  header.writeValue<uint32_t>(offset);
                  header.writeString(compress(key));
                  files_->add(offset, value, header.bytes);
                  insert(std::string(key), offset, static_cast<uint32_t>(value.size()));
              });
    // The failed attempt has only read value, so it can be moved now. Insertion clears unstored,
    // which is why it is set afterwards.
    if (!stores_) insert(std::string(key), 0, 0).unstored = std::move(value);
}

// For tools

class CDBEffects::CEnumEntry final : public IDBEffectEntry {
public:
    // Both references are borrowed, so the cache must outlive the entries and the enumerator.
    CEnumEntry(CDBEffects& cache, const Entry& entry) : cache_(cache), entry_(entry) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getKey(ISafeString* key) override { key->assign(entry_.key.data(), static_cast<uint32_t>(entry_.key.size())); }
    bool getRecord(Record* result) override {
        const auto data = cache_.read(entry_);
        if (!data) return false;
        // Shaders are numbered from 1 in a record and from 0 in the result, so a 0 in the record
        // comes out as the largest uint32_t. The reference is good while data is held.
        const EffectRecord& record = data->record;
        *result = {.vertexShaderKind = record.vertexLevel,
                   .vertexShaderIndex = record.vertexShader - 1,
                   .pixelShaderKind = 3u + record.pixelLevel,
                   .pixelShaderIndex = record.pixelShader - 1,
                   .stateCount = static_cast<uint32_t>(record.renderStates.size() + record.samplerStates.size()),
                   .programSize = static_cast<uint32_t>(record.program.size())};
        return true;
    }

private:
    CDBEffects& cache_;
    const Entry& entry_;
};

class CDBEffects::CEnumerator final : public IDBEffectEnum {
public:
    explicit CEnumerator(CDBEffects& cache) : cache_(cache) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void reset() override { next_ = 0; }
    IDBEffectEntry* next() override {
        // Goes by position and not by iterator, because adding to a deque invalidates its
        // iterators. Passes added during an enumeration are thus reached as well, in the order of
        // their first insertion.
        return next_ < cache_.entries_.size() ? new CEnumEntry(cache_, cache_.entries_[next_++]) : nullptr;
    }

private:
    CDBEffects& cache_;
    size_t next_ = 0;
};

std::unique_ptr<IDBEffectEnum> CDBEffects::enumerate() {
    return std::make_unique<CEnumerator>(*this);
}

}  // namespace renderer
