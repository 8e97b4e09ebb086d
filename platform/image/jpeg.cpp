#include "image/fileformats.h"

#include <cstdio>  // the library's header needs it

#include <jerror.h>
#include <jpeglib.h>

#include <csetjmp>
#include <cstring>

namespace image {

namespace {

// Each scan of a progressive file goes over the whole picture, also one without any data. Real files have some ten.
constexpr int mostScans = 300;

// Reads a file in steps. The library leaves a step by a jump when something is wrong, so no step may hold an object
// that has to be destroyed.
class JpegReader {
public:
    JpegReader() {
        jpeg_.err = jpeg_std_error(&errors_);
        jpeg_.client_data = this;
        errors_.error_exit = fail;
        errors_.emit_message = warn;
        progress_.progress_monitor = limitScans;
    }
    ~JpegReader() { jpeg_destroy_decompress(&jpeg_); }
    JpegReader(const JpegReader&) = delete;
    JpegReader& operator=(const JpegReader&) = delete;

    // Everything up to the pixels.
    D3DXIMAGE_INFO open(std::span<const uint8_t> file) {
        step([&] {
            jpeg_create_decompress(&jpeg_);
            jpeg_.progress = &progress_;
            jpeg_mem_src(&jpeg_, file.data(), file.size());
            jpeg_read_header(&jpeg_, TRUE);
        });
        const D3DFORMAT format = jpeg_.jpeg_color_space == JCS_GRAYSCALE ? D3DFMT_L8 : D3DFMT_X8R8G8B8;
        return describe(D3DXIFF_JPG, format, jpeg_.image_width, jpeg_.image_height);
    }

    void read(const Texels& texels) {
        step([&] {
            jpeg_.out_color_space = texels.format->bytes == 1 ? JCS_GRAYSCALE : JCS_EXT_BGRA;
            jpeg_start_decompress(&jpeg_);
            while (jpeg_.output_scanline < jpeg_.output_height) {
                JSAMPROW row = texels.bytes + jpeg_.output_scanline * texels.pitch;
                jpeg_read_scanlines(&jpeg_, &row, 1);
            }
        });
    }

private:
    template <typename Work>
    void step(Work work) {
        if (setjmp(failed_)) throw FileError(reason_);
        work();
    }

    static void fail(j_common_ptr jpeg) {
        auto& reader = *static_cast<JpegReader*>(jpeg->client_data);
        jpeg->err->format_message(jpeg, reader.reason_);
        std::longjmp(reader.failed_, 1);
    }

    // The library goes on with grey where data is missing; here a picture is whole or none.
    static void warn(j_common_ptr jpeg, int level) {
        if (level < 0 && jpeg->err->msg_code == JWRN_JPEG_EOF) fail(jpeg);
    }

    static void limitScans(j_common_ptr jpeg) {
        if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number <= mostScans) return;
        auto& reader = *static_cast<JpegReader*>(jpeg->client_data);
        std::strcpy(reader.reason_, "there are too many scans");
        std::longjmp(reader.failed_, 1);
    }

    jpeg_decompress_struct jpeg_ = {};
    jpeg_error_mgr errors_ = {};
    jpeg_progress_mgr progress_ = {};
    std::jmp_buf failed_;
    char reason_[JMSG_LENGTH_MAX] = {};
};

// Each 8 x 8 pixels take a bit at least.
constexpr uint64_t mostPixelsPerByte = 8 * 64;

}  // namespace

ImageFile openJpeg(const FileContent& content) {
    const auto reader = std::make_shared<JpegReader>();
    const D3DXIMAGE_INFO info = reader->open(content.bytes);
    const uint64_t most = content.bytes.size() * mostPixelsPerByte;
    return {info, [info, reader, most](uint32_t) {
                if (uint64_t{info.Width} * info.Height > most) throw FileError();
                const Image image(known(info.Format), info.Width, info.Height);
                reader->read(image.texels(0, 0));
                return image;
            }};
}

}  // namespace image
