#pragma once

#include "host/database.h"
#include "host/sectordata.h"

#include <optional>

namespace host {

// Databases and sectors, as the renderer's first argument wants them.
class HostServices final : public IHostServices {
public:
    // The logger may be null.
    explicit HostServices(ILogger* logger) : logger_(logger) {}

    void* query(uint32_t) override { return nullptr; }
    IDatabase* openDatabase(const WChar* nativePath) override { return host::openDatabase(nativePath, logger_); }
    bool isDatabaseDamaged(const WChar* nativePath) override { return host::isDatabaseDamaged(nativePath); }
    engine::ISectorData* createSectorData(const CAabb3D& box) override {
        return host::createSectorData(RoomPlan::single(box));
    }
    engine::ISectorData* buildSectorData(const engine::SectorBuild& build, ISafeStringW* error,
                                         ISafeVar<CVector3>* position) override {
        return host::buildSectorData(build, rooms ? &*rooms : nullptr, error, position);
    }
    engine::ISectorData* loadSectorData(IReadStream* stream, ISafeStringW* error) override {
        return host::loadSectorData(stream, error);
    }

    // Divides the levels whose portals are imported from now on, in place of these.
    std::optional<RoomPlan> rooms;

private:
    ILogger* logger_;
};

}  // namespace host
