/*
 * Turns an HRESULT into its symbolic name or a short English description by searching one constant
 * table. Both public functions use the same lookup, so a listed code has both texts and an
 * unlisted one has neither. The texts are string literals: they stay valid for the whole run, and
 * callers must not free them.
 */
#include <d3dx9.h>
#include <algorithm>
#include <iterator>

namespace {

struct ErrorText {
    HRESULT result;
    const char* name;
    const char* description;
};

// clang-format off
constexpr ErrorText errorTexts[] = {
    {S_OK,                      "S_OK",                      "The function completed successfully"},
    {S_FALSE,                   "S_FALSE",                   "Call successful, but returned FALSE"},
    {E_NOTIMPL,                 "E_NOTIMPL",                 "Not implemented"},
    {E_FAIL,                    "E_FAIL",                    "An undetermined error occurred"},
    {E_OUTOFMEMORY,             "E_OUTOFMEMORY",             "Ran out of memory"},
    {E_INVALIDARG,              "E_INVALIDARG",              "An invalid parameter was passed to the returning function"},
    {D3DERR_OUTOFVIDEOMEMORY,   "D3DERR_OUTOFVIDEOMEMORY",   "Out of video memory"},
    {D3DERR_WRONGTEXTUREFORMAT, "D3DERR_WRONGTEXTUREFORMAT", "Wrong texture format"},
    {D3DERR_NOTFOUND,           "D3DERR_NOTFOUND",           "Not found"},
    {D3DERR_MOREDATA,           "D3DERR_MOREDATA",           "More data"},
    {D3DERR_DEVICELOST,         "D3DERR_DEVICELOST",         "Device lost"},
    {D3DERR_DEVICENOTRESET,     "D3DERR_DEVICENOTRESET",     "Device not reset"},
    {D3DERR_NOTAVAILABLE,       "D3DERR_NOTAVAILABLE",       "Not available"},
    {D3DERR_INVALIDDEVICE,      "D3DERR_INVALIDDEVICE",      "Invalid device"},
    {D3DERR_INVALIDCALL,        "D3DERR_INVALIDCALL",        "Invalid call"},
    {D3DERR_DRIVERINVALIDCALL,  "D3DERR_DRIVERINVALIDCALL",  "Driver invalid call"},
    {D3DXERR_INVALIDDATA,       "D3DXERR_INVALIDDATA",       "Invalid data"},
};
// clang-format on

const ErrorText* findErrorText(HRESULT result) {
    // The projection compares only the result field, from the top, so of two rows with the same
    // code the first would win. The match is exact: a success code other than S_OK and S_FALSE is
    // not found either.
    const auto found = std::ranges::find(errorTexts, result, &ErrorText::result);
    return found == std::end(errorTexts) ? nullptr : found;
}

}  // namespace

// Null for a code outside the table, so callers have to check before they print it.
const char* DXGetErrorString9A(HRESULT result) {
    const ErrorText* text = findErrorText(result);
    return text ? text->name : nullptr;
}

const char* DXGetErrorDescription9A(HRESULT result) {
    const ErrorText* text = findErrorText(result);
    return text ? text->description : nullptr;
}
