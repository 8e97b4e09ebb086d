#pragma once

#include "foundation/errors.h"
#include "textures/imagestorage.h"

#include <utility>

namespace renderer {

// What all pictures of the texture builder do: they leave the work to their storage.
template <typename Interface>
class BuilderImage : public Interface {
public:
    explicit BuilderImage(StoragePtr storage) : storage_(std::move(storage)) {}

    // Some hosts ask for a picture by another number than the interface has here.
    void* query(uint32_t wanted) override {
        constexpr uint32_t otherId = 0xe40380f5;
        return wanted == ITBImageBase::id || wanted == otherId ? static_cast<ITBImageBase*>(this) : nullptr;
    }
    uint32_t getKind() override { return storage_->getKind(); }
    bool saveToStream(IWOStream* stream) override { return storage_->saveToStream(*stream); }
    bool saveToFile(const WChar* nativePath) override { return storage_->saveToFile(nativePath); }
    IBase* getStorageInterface() override { return storage_->getInterface(); }

protected:
    // Null when there is no memory for it.
    template <typename Image>
    Image* cloneAs() {
        return orNull([&] { return new Image(storage_->clone()); });
    }

    StoragePtr storage_;
};

class CTBImage final : public BuilderImage<ITBImage> {
public:
    using BuilderImage::BuilderImage;

    CTBImage* clone() override { return cloneAs<CTBImage>(); }
    void generateMipmaps() override { storage_->generateMipmaps(); }
    void convert(uint32_t format) override;
    void computeNormalMap(float amplitude) override;
    void remapNormalMap(uint32_t triangleCount, const float* coordinates, const float* frames) override;
    void scaleNormalMap(float factor) override;
    void convertToNormalMapDXT() override;
    void setAlphaFromColour() override;
    void applyGamma(float gamma) override;

private:
    bool hasAlpha();
    template <typename Change>
    void changeTexels(D3DFORMAT format, Change change);
};

// Its texels have four floats each.
class CTBHImage final : public BuilderImage<ITBHImage> {
public:
    using BuilderImage::BuilderImage;

    CTBHImage* clone() override { return cloneAs<CTBHImage>(); }
};

}  // namespace renderer
