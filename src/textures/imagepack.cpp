// The frames of an animation, as one picture and as one file:
//
//     u32 count    u32 sizes[count]    frames, each a DDS file

#include "foundation/bytebuffer.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "textures/builderimage.h"

#include <optional>

namespace renderer {

namespace {

// Numbers the surfaces of its frames through as if they were one picture, and passes each
// operation on to the frames in order. The frames belong to the pack, and add() lets in none
// without a storage of ours, which is why the loops dereference storageOf() unchecked.
class CTBImageStoragePack final : public CTBImageStorage, public ITBImagePack {
public:
    ITBImageBase::Kind getKind() const override { return ITBImageBase::pack; }
    IBase* getInterface() override { return static_cast<ITBImagePack*>(this); }

    uint32_t getSurfaceCount() override {
        uint32_t count = 0;
        for (const auto& image : images_) count += storageOf(*image)->getSurfaceCount();
        return count;
    }
    // Walks the frames and takes off the surfaces of those it passes. With frames of 4 and 3
    // surfaces, index 5 is not below 4, becomes 1, and gives surface 1 of the second frame; index
    // 7 runs out of frames and throws.
    ComPtr<IDirect3DSurface9> getSurface(uint32_t index) override {
        for (const auto& image : images_) {
            CTBImageStorage& storage = *storageOf(*image);
            if (index < storage.getSurfaceCount()) return storage.getSurface(index);
            index -= storage.getSurfaceCount();
        }
        throw std::out_of_range("no such surface");
    }

    void generateMipmaps() override {
        for (const auto& image : images_) image->generateMipmaps();
    }
    StoragePtr convert(D3DFORMAT format, bool keepContents) override {
        return eachFrame([&](CTBImageStorage& storage) { return storage.convert(format, keepContents); });
    }
    StoragePtr clone() override {
        return eachFrame([](CTBImageStorage& storage) { return storage.clone(); });
    }

    // All frames are put together in memory first, so a frame that fails leaves the stream
    // untouched.
    bool saveToStream(IWOStream& stream) override {
        const std::optional<std::string> file = makeFile();
        return file && stream.write(file->data(), static_cast<uint32_t>(file->size()));
    }
    bool saveToFile(const WChar* nativePath) override {
        const std::optional<std::string> file = makeFile();
        try {
            if (file) memoryToFile(nativePath, *file);
            return file.has_value();
        } catch (const write_error&) {
            return false;
        }
    }

    void* query(uint32_t wanted) override {
        // A void pointer carries no type, and the two bases lie at different addresses: the cast
        // has to pick the base that was asked for.
        if (wanted == CTBImageStorage::id) return static_cast<CTBImageStorage*>(this);
        return wanted == ITBImagePack::id ? static_cast<ITBImagePack*>(this) : nullptr;
    }
    uint32_t getCount() override { return static_cast<uint32_t>(images_.size()); }
    // Takes over the caller's reference in any case: a picture that is not accepted is released on
    // return.
    void add(ITBImage* image) override {
        ReleasePtr<ITBImage> owned(image);
        if (image && storageOf(*image)) images_.push_back(std::move(owned));
    }
    // Later frames move down by one; an index past the end does nothing.
    void remove(uint32_t index) override {
        if (index < images_.size()) images_.erase(images_.begin() + index);
    }

private:
    // Builds a new pack from what `change` makes of each storage. This one stays as it was, also
    // when a frame throws halfway.
    template <typename Change>
    StoragePtr eachFrame(Change change) {
        auto result = std::make_unique<CTBImageStoragePack>();
        for (const auto& image : images_) result->add(new CTBImage(change(*storageOf(*image))));
        return result;
    }

    // Nothing when a frame cannot be saved.
    std::optional<std::string> makeFile() {
        CMemoryWriteStream frames;
        std::vector<uint32_t> sizes;
        for (const auto& image : images_) {
            // A frame's size is how far the stream has moved. Frames of 100 and 60 bytes start at
            // 0 and 100; the file is then the count 2, the sizes 100 and 60, and 160 bytes of
            // frames.
            const uint32_t start = frames.tell();
            if (!image->saveToStream(&frames)) return {};
            sizes.push_back(frames.tell() - start);
        }
        CByteBuffer file;
        file.writeValue<uint32_t>(sizes.size());
        file.writeArray(sizes);
        file.bytes += frames.bytes;
        return std::move(file.bytes);
    }

    std::vector<ReleasePtr<ITBImage>> images_;
};

}  // namespace

StoragePtr createPackStorage() {
    return std::make_unique<CTBImageStoragePack>();
}

StoragePtr readPackStorage(IReadStream& stream, const std::function<ITBImage*(const std::string& file)>& load) {
    CStreamReader reader(stream);
    auto pack = std::make_unique<CTBImageStoragePack>();
    // The whole table of sizes comes before the first frame, so it is read in one go; the frames
    // then follow without gaps.
    for (const uint32_t size : reader.readArray<uint32_t>(reader.readValue<uint32_t>())) {
        ITBImage* image = load(reader.readString(size));
        if (!image) throw std::runtime_error("can't load image");
        pack->add(image);
    }
    return pack;
}

}  // namespace renderer
