#include "norvane/textures.h"
#include "testhost.h"

using namespace renderer;

// People see them first, and materials of the sample content name them by their identifiers.
TEST(SampleLibrary, HasAllItsTextures) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();
    ITextureLibrary& library = *renderer->getTextureLibrary();
    const ReleasePtr<ILibTextureEnum> entries(library.createEnumerator());
    int count = 0;
    while (ITextureInfo* entry = entries->next()) {
        WText name;
        CSafeStringW holder(name);
        entry->getFilename(&holder);
        EXPECT_TRUE(ReleasePtr<ITexAdditionalInfo>(entry->getAdditionalInfo())) << wideToUtf8(name);
        ++count;
    }
    EXPECT_GT(count, 0);
}
