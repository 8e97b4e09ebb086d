/*
 * Keeps the parameter values of effects in one vector per type and gives access to them by index,
 * for a whole material and for single objects. A material's setters store the value and then call
 * a hook for the index; its values go to a file by parameter name, so that they find their places
 * again when the effect has changed. An object starts without values of its own. Its first setter
 * builds a table of pointers to the shared values, and each value set locally turns one pointer to
 * the object's own storage; a reset turns it back. The table therefore relies on the material's
 * vectors staying where they are.
 */
#include "effects/effectparameters.h"

#include "effects/effect.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "textures/renderimage.h"
#include "textures/textures.h"

#include <algorithm>

namespace renderer {

namespace {

template <typename T>
bool getValue(const std::vector<T>& values, uint32_t index, auto* value) {
    // With an index out of range, `*value` is left untouched.
    if (index >= values.size()) return false;
    *value = values[index];
    return true;
}

// Tells `onChanged` only of a value that is another one.
template <typename T>
bool setValue(std::vector<T>& values, uint32_t index, const T& value, auto&& onChanged) {
    if (index >= values.size()) return false;
    // An equal value counts as success but calls no hook. A float that is NaN equals nothing,
    // itself included, so setting it again is reported each time.
    if (values[index] == value) return true;
    values[index] = value;
    onChanged(index);
    return true;
}

// A missing texture gives 0, which equals() later treats as no identity at all.
uint64_t libraryID(CTextureBase* texture) {
    return texture ? texture->getLibraryID() : 0;
}

// The values of one type in a file: how many, then each behind the name of its parameter.

void writeItem(CChunkWriter& writer, uint8_t value) {
    // Bools are stored as uint8_t. This overload wins over the template below, so they are written
    // with writeBool(), which readTruth in read() matches with readBool().
    writer.writeBool(value);
}
void writeItem(CChunkWriter& writer, const TexturePtr& texture) {
    writer.writeValue<uint64_t>(libraryID(texture.get()));
}
template <typename T>
void writeItem(CChunkWriter& writer, const T& value) {
    writer.writeValue<T>(value);
}

// The vector and the parameter description must belong to the same effect: with more values than
// names, at() throws. Null parameters with an empty vector write just a count of 0.
template <typename T>
void writeList(CChunkWriter& writer, IEffectParametersDesc* parameters, const std::vector<T>& values) {
    const std::vector<std::string> names = keyNamesOf(parameters);
    writer.writeValue<uint32_t>(values.size());
    for (uint32_t i = 0; i < values.size(); ++i) {
        writer.writeString(names.at(i));
        writeItem(writer, values[i]);
    }
}

std::string readName(CChunkReader& reader) {
    const uint32_t length = reader.readStreamCount();
    // Checked before the string is read, so a damaged length ends in read_error rather than in a
    // read beyond the data.
    if (length > reader.remaining()) throw read_error();
    return reader.readString(length);
}

// `readItem` takes a place for the value, or null for one that nobody wants.
template <typename T>
void readList(CChunkReader& reader, IEffectParametersDesc* parameters, std::vector<T>& values, auto&& readItem) {
    const std::vector<std::string> names = keyNamesOf(parameters);
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left) {
        const auto found = std::ranges::find(names, readName(reader));
        // A value with an unknown name must still be consumed, or the next name would be read from
        // the wrong place. If a file holds "gloss" and "glow" and the effect knows only "glow" at
        // index 0, the first value is read and dropped and the second goes to values[0]. The null
        // has the type of a pointer to T, which tells `readItem` how much to read.
        readItem(found == names.end() ? nullptr : &values.at(found - names.begin()));
    }
}

// The parameters of an effect by type; none of the invalid effect, which has no values either.
struct ParameterNames {
    explicit ParameterNames(CEffectImpl& effect) {
        IEffectBase* const known = effect.getInterface();
        if (!known) return;
        bools = known->getBoolParameters();
        longs = known->getLongParameters();
        floats = known->getFloatParameters();
        vectors = known->getVectorParameters();
        textures = known->getTextureParameters();
    }

    IEffectParametersDesc *bools = nullptr, *longs = nullptr, *floats = nullptr, *vectors = nullptr,
                          *textures = nullptr;
};

}  // namespace

std::vector<std::string> keyNamesOf(IEffectParametersDesc* parameters) {
    // Null gives an empty list, so the loop never reaches the pointer.
    std::vector<std::string> names(parameters ? parameters->getCount() : 0);
    for (uint32_t i = 0; i < names.size(); ++i) {
        CSafeString text(names[i]);
        parameters->getKeyName(i, &text);
    }
    return names;
}

bool CEffectParameters::getBool(uint32_t index, bool* value) {
    return getValue(bools, index, value);
}

bool CEffectParameters::getLong(uint32_t index, int32_t* value) {
    return getValue(longs, index, value);
}

bool CEffectParameters::getFloat(uint32_t index, float* value) {
    return getValue(floats, index, value);
}

bool CEffectParameters::getVector(uint32_t index, CVector3* value) {
    return getValue(vectors, index, value);
}

// An empty slot is a success with identifier 0; false means only that the index is out of range.
bool CEffectParameters::getTextureID(uint32_t index, uint64_t* texture) {
    if (index >= textures.size()) return false;
    *texture = libraryID(textures[index].get());
    return true;
}

bool CEffectParameters::setBool(uint32_t index, bool value) {
    return setValue<uint8_t>(bools, index, value, [this](uint32_t changed) { onBoolChanged(changed); });
}

bool CEffectParameters::setLong(uint32_t index, int32_t value) {
    return setValue(longs, index, value, [this](uint32_t changed) { onLongChanged(changed); });
}

bool CEffectParameters::setFloat(uint32_t index, float value) {
    return setValue(floats, index, value, [this](uint32_t changed) { onFloatChanged(changed); });
}

bool CEffectParameters::setVector(uint32_t index, const CVector3& value) {
    return setValue(vectors, index, value, [this](uint32_t changed) { onVectorChanged(changed); });
}

bool CEffectParameters::setTexture(uint32_t index, IImage* image) {
    auto* const picture = queryInterface<CRImageImpl>(image);
    // An image of another implementation has no texture base to take, so it is refused. Unlike the
    // plain setters, this one calls the hook even if the texture stays the same.
    if (index >= textures.size() || !picture) return false;
    textures[index] = TexturePtr(&picture->getTextureBase());
    onTextureChanged(index);
    return true;
}

bool CEffectParameters::setTextureID(uint32_t index, uint64_t texture) {
    if (index >= textures.size()) return false;
    textures[index] = getTextures().library().getTexture(texture, true);
    onTextureChanged(index);
    return true;
}

// Two textures with identifier 7 are the same, two with 0 are not. A material with a texture of
// identifier 0, or without an effect, is thus not even equal to itself.
bool CEffectParameters::equals(const CEffectParameters& other) const {
    const auto isSameTexture = [](const TexturePtr& a, const TexturePtr& b) {
        const uint64_t identifier = libraryID(a.get());
        return identifier != 0 && identifier == libraryID(b.get());
    };
    return getEffect() && getEffect() == other.getEffect() && bools == other.bools && longs == other.longs &&
           floats == other.floats && vectors == other.vectors &&
           std::ranges::equal(textures, other.textures, isSameTexture);
}

// The five lists carry no mark of their type, so their order here must be the one in read().
void CEffectParameters::write(CChunkWriter& writer) const {
    writer.beginChunk(0);
    if (CEffectImpl* const effect = getEffect()) {
        const ParameterNames names(*effect);
        writeList(writer, names.bools, bools);
        writeList(writer, names.longs, longs);
        writeList(writer, names.floats, floats);
        writeList(writer, names.vectors, vectors);
        writeList(writer, names.textures, textures);
    } else {
        writer.writeBlock(unknownEffectBytes_.data(), unknownEffectBytes_.size());
    }
    writer.endChunk();
}

void CEffectParameters::read(CChunkReader& reader) {
    reader.openChunk();
    CEffectImpl* const effect = getEffect();
    if (!effect) {
        // Without the effect the types of the values are unknown and the lists can't be taken
        // apart. The raw bytes are kept whole for write() to put back.
        unknownEffectBytes_ = reader.readString(reader.remaining());
        reader.closeChunk();
        return;
    }

    // Must come before the lists: readList() stores by index into vectors that already have their
    // size, and a parameter that the file does not name keeps the value given here. The values are
    // then filled in directly, without the onChanged hooks.
    effect->initParameterValues(*this, nullptr, getTextures());
    const auto readPlain = [&]<typename T>(T* value) {
        // Read before the test for null, so that the reader moves on for dropped values too.
        const auto read = reader.readValue<T>();
        if (value) *value = read;
    };
    const auto readTruth = [&](uint8_t* value) {
        const bool read = reader.readBool();
        if (value) *value = read;
    };
    const auto readTexture = [&](TexturePtr* texture) {
        const auto identifier = reader.readValue<uint64_t>();
        if (texture) *texture = getTextures().library().getTexture(identifier, true);
    };
    const ParameterNames names(*effect);
    readList(reader, names.bools, bools, readTruth);
    readList(reader, names.longs, longs, readPlain);
    readList(reader, names.floats, floats, readPlain);
    readList(reader, names.vectors, vectors, readPlain);
    readList(reader, names.textures, textures, readTexture);
    reader.closeChunk();

    // Slots that are still empty, named by the file or not, get what the library returns for
    // identifier 0.
    for (TexturePtr& texture : textures) {
        if (!texture) texture = getTextures().library().getTexture(0, true);
    }
}

// Values of single objects

// Each is there for all parameters of its type, once one of them is set.
struct CEffectRenderData::LocalValues {
    std::vector<uint8_t> bools;
    std::vector<int32_t> longs;
    std::vector<float> floats;
    std::vector<CVector3> vectors;
    std::vector<TextureSourcePtr> textures;
};

// Defined here and not in the header because destroying the unique_ptr to LocalValues needs the
// complete type.
CEffectRenderData::CEffectRenderData() = default;
CEffectRenderData::~CEffectRenderData() = default;

// Both must go together, since the table may point into the local values. Afterwards getRemap() is
// null again and the next setter starts afresh.
void CEffectRenderData::dropLocalValues() {
    remap_.reset();
    localValues_.reset();
}

namespace {

template <typename T>
std::vector<const T*> placesOf(const std::vector<T>& values) {
    std::vector<const T*> places(values.size());
    // Takes addresses of the elements themselves, so a change of a shared value is seen at once
    // through the table, but a vector that reallocates would leave the pointers dangling.
    std::ranges::transform(values, places.begin(), [](const T& value) { return &value; });
    return places;
}

template <typename T>
bool getPlaced(const std::vector<const T*>& places, uint32_t index, auto* value) {
    if (index >= places.size()) return false;
    *value = *places[index];
    return true;
}

template <typename T>
void setLocal(std::vector<const T*>& places, std::vector<T>& localValues, uint32_t index, T value) {
    // Grows to full size on the first call for this type and stays so, which keeps the addresses
    // from earlier calls valid. With three floats and index 1 set to 0.5, the storage is {0, 0.5,
    // 0}; places[1] points into it, while places[0] and places[2] still lead to the material.
    localValues.resize(places.size());
    localValues[index] = std::move(value);
    places[index] = &localValues[index];
}

}  // namespace

void* CLocalEffectParameters::query(uint32_t wanted) {
    // The result travels as void*, so the cast must yield the very interface that was asked for.
    if (wanted == IEffectParameters::id) return static_cast<IEffectParameters*>(this);
    if (wanted == ILocalEffectParameters::id) return static_cast<ILocalEffectParameters*>(this);
    return nullptr;
}

bool CLocalEffectParameters::getBool(uint32_t index, bool* value) {
    const CEffectRenderData::ParamRemap* remap = getRenderData().getRemap();
    // False also for a valid index as long as the object has no table. Once a value of some type
    // is set locally, the bools can be read as well, those shared with the material included.
    return remap && getPlaced(remap->bools, index, value);
}

bool CLocalEffectParameters::getLong(uint32_t index, int32_t* value) {
    const CEffectRenderData::ParamRemap* remap = getRenderData().getRemap();
    return remap && getPlaced(remap->longs, index, value);
}

bool CLocalEffectParameters::getFloat(uint32_t index, float* value) {
    const CEffectRenderData::ParamRemap* remap = getRenderData().getRemap();
    return remap && getPlaced(remap->floats, index, value);
}

bool CLocalEffectParameters::getVector(uint32_t index, CVector3* value) {
    const CEffectRenderData::ParamRemap* remap = getRenderData().getRemap();
    return remap && getPlaced(remap->vectors, index, value);
}

bool CLocalEffectParameters::getTextureID(uint32_t index, uint64_t* texture) {
    const CEffectRenderData::ParamRemap* remap = getRenderData().getRemap();
    if (!remap || index >= remap->textures.size()) return false;
    const TextureSourcePtr& source = *remap->textures[index];
    *texture = source ? libraryID(source->getTextureObject()) : 0;
    return true;
}

void CLocalEffectParameters::ensureLocalValues() {
    CEffectRenderData& object = getRenderData();
    // The table doubles as the mark that local values exist, so it is assigned last; if an
    // allocation fails before that, the object still counts as having none.
    if (object.remap_) return;
    const CEffectParameters& shared = getSharedParameters();
    auto remap = std::make_unique<CEffectRenderData::ParamRemap>();
    remap->bools = placesOf(shared.bools);
    remap->longs = placesOf(shared.longs);
    remap->floats = placesOf(shared.floats);
    remap->vectors = placesOf(shared.vectors);
    // The material holds textures but the table needs texture sources, so these places come from
    // the object's own slots.
    for (uint32_t i = 0; i < shared.textures.size(); ++i) remap->textures.push_back(object.getTextureSlot(i));
    object.localValues_ = std::make_unique<CEffectRenderData::LocalValues>();
    object.remap_ = std::move(remap);
}

bool CLocalEffectParameters::setBool(uint32_t index, bool value) {
    // Tested against the material first, so a wrong index fails without building the table.
    if (index >= getSharedParameters().bools.size()) return false;
    ensureLocalValues();
    // The type is spelled out because the bool argument and the uint8_t storage would give two
    // different deductions.
    setLocal<uint8_t>(getRenderData().remap_->bools, getRenderData().localValues_->bools, index, value);
    onLocalBoolChanged(index);
    return true;
}

bool CLocalEffectParameters::setLong(uint32_t index, int32_t value) {
    if (index >= getSharedParameters().longs.size()) return false;
    ensureLocalValues();
    setLocal(getRenderData().remap_->longs, getRenderData().localValues_->longs, index, value);
    onLocalLongChanged(index);
    return true;
}

bool CLocalEffectParameters::setFloat(uint32_t index, float value) {
    if (index >= getSharedParameters().floats.size()) return false;
    ensureLocalValues();
    // The object keeps this value even if it equals the shared one, and later changes in the
    // material no longer show through until resetFloat().
    setLocal(getRenderData().remap_->floats, getRenderData().localValues_->floats, index, value);
    onLocalFloatChanged(index);
    return true;
}

bool CLocalEffectParameters::setVector(uint32_t index, const CVector3& value) {
    if (index >= getSharedParameters().vectors.size()) return false;
    ensureLocalValues();
    setLocal(getRenderData().remap_->vectors, getRenderData().localValues_->vectors, index, value);
    onLocalVectorChanged(index);
    return true;
}

bool CLocalEffectParameters::setTexture(uint32_t index, IImage* image) {
    auto* const picture = queryInterface<CRImageImpl>(image);
    if (index >= getSharedParameters().textures.size() || !picture) return false;
    // The object gets a source created from the texture, not the texture itself.
    return setTextureSource(index, picture->getTextureBase().createInstance());
}

bool CLocalEffectParameters::setTextureID(uint32_t index, uint64_t texture) {
    if (index >= getSharedParameters().textures.size()) return false;
    CTextureLibrary& library = getSharedParameters().getTextures().library();
    return setTextureSource(index, library.getTexture(texture, true)->createInstance());
}

// Does not test the index; both callers have done so. The source is moved into the object's
// storage, which then owns it.
bool CLocalEffectParameters::setTextureSource(uint32_t index, TextureSourcePtr source) {
    ensureLocalValues();
    setLocal(getRenderData().remap_->textures, getRenderData().localValues_->textures, index, std::move(source));
    onLocalTextureChanged(index);
    return true;
}

void CLocalEffectParameters::resetBool(uint32_t index) {
    auto* const remap = getRenderData().remap_.get();
    if (!remap || index >= remap->bools.size()) return;
    // Only the pointer turns back; the old local value stays in storage unread until the next set
    // overwrites it. The table remains too, even when no local value is left. An index that was
    // never set locally is reported to the hook all the same.
    remap->bools[index] = &getSharedParameters().bools[index];
    onLocalBoolChanged(index);
}

void CLocalEffectParameters::resetLong(uint32_t index) {
    auto* const remap = getRenderData().remap_.get();
    if (!remap || index >= remap->longs.size()) return;
    remap->longs[index] = &getSharedParameters().longs[index];
    onLocalLongChanged(index);
}

void CLocalEffectParameters::resetFloat(uint32_t index) {
    auto* const remap = getRenderData().remap_.get();
    if (!remap || index >= remap->floats.size()) return;
    remap->floats[index] = &getSharedParameters().floats[index];
    onLocalFloatChanged(index);
}

void CLocalEffectParameters::resetVector(uint32_t index) {
    auto* const remap = getRenderData().remap_.get();
    if (!remap || index >= remap->vectors.size()) return;
    remap->vectors[index] = &getSharedParameters().vectors[index];
    onLocalVectorChanged(index);
}

void CLocalEffectParameters::resetTexture(uint32_t index) {
    CEffectRenderData& object = getRenderData();
    if (!object.remap_ || index >= object.remap_->textures.size()) return;
    // The pointer leaves the local slot before that slot is emptied below, so the table does not
    // lead to a released source.
    object.remap_->textures[index] = object.getTextureSlot(index);
    std::vector<TextureSourcePtr>& localTextures = object.localValues_->textures;
    // The table may exist because of another type, say a float, while no texture was ever set; the
    // local vector is then still empty. Unlike plain values, a source is released at once.
    if (index < localTextures.size()) localTextures[index].reset();
    onLocalTextureChanged(index);
}

}  // namespace renderer
