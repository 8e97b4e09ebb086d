#include "folders.h"
#include "norvane/textures.h"
#include "testrooms.h"

using namespace renderer;

// People see them first, and materials of the sample content name them by their identifiers.
TEST(SampleLibrary, HasAllItsTextures) {
    TestRooms rooms({.content = sampleDataFolder});
    ITextureLibrary& library = rooms.textures.library();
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
