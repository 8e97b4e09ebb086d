#include "device/opengl/resources.h"

#include <vector>

namespace device::opengl {

namespace {

// Counts the pixels that are drawn between begin and end.
class OcclusionQuery final : public DriverQuery {
public:
    OcclusionQuery(Context& context, const UINT& samplesPerPixel)
        : context_(context), samplesPerPixel_(samplesPerPixel) {}

    ~OcclusionQuery() override {
        const Context::Turn turn(context_);
        gl::DeleteQueries(static_cast<GLsizei>(names_.size()), names_.data());
    }

    void begin() override {
        const Context::Turn turn(context_);
        // To use a query object again within a frame is up to a hundred times as slow as to take a fresh one.
        next_ = (next_ + 1) % poolSize;
        if (names_.empty()) {
            names_.resize(poolSize);
            gl::CreateQueries(GL_SAMPLES_PASSED, poolSize, names_.data());
        }
        gl::BeginQuery(GL_SAMPLES_PASSED, names_[next_]);
    }

    void end() override {
        const Context::Turn turn(context_);
        gl::EndQuery(GL_SAMPLES_PASSED);
        divisor_ = samplesPerPixel_;
    }

    bool ready(bool flush, DWORD& result) override {
        const Context::Turn turn(context_);
        GLuint available = 0;
        gl::GetQueryObjectuiv(names_[next_], GL_QUERY_RESULT_AVAILABLE, &available);
        if (!available) {
            if (flush) gl::Flush();
            return false;
        }
        GLuint samples = 0;
        gl::GetQueryObjectuiv(names_[next_], GL_QUERY_RESULT, &samples);
        result = samples / divisor_;
        return true;
    }

private:
    static constexpr GLsizei poolSize = 16;

    Context& context_;
    const UINT& samplesPerPixel_;  // of the target that is drawn to now
    UINT divisor_ = 1;
    std::vector<GLuint> names_;
    GLsizei next_ = 0;
};

// Tells when everything before it is done.
class EventQuery final : public DriverQuery {
public:
    explicit EventQuery(Context& context) : context_(context) {}

    ~EventQuery() override { forget(); }

    void begin() override {}

    void end() override {
        const Context::Turn turn(context_);
        forget();
        fence_ = gl::FenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        gl::Flush();
    }

    bool ready(bool flush, DWORD& result) override {
        const Context::Turn turn(context_);
        const GLenum state = gl::ClientWaitSync(fence_, flush ? GL_SYNC_FLUSH_COMMANDS_BIT : 0, 0);
        result = TRUE;
        return state != GL_TIMEOUT_EXPIRED;
    }

private:
    void forget() {
        const Context::Turn turn(context_);
        if (fence_) gl::DeleteSync(fence_);
    }

    Context& context_;
    GLsync fence_ = nullptr;
};

}  // namespace

std::unique_ptr<DriverQuery> createOcclusionQuery(Context& context, const UINT& samplesPerPixel) {
    return std::make_unique<OcclusionQuery>(context, samplesPerPixel);
}

std::unique_ptr<DriverQuery> createEventQuery(Context& context) {
    return std::make_unique<EventQuery>(context);
}

}  // namespace device::opengl
