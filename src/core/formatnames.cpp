/*
 * Turns a Direct3D format number into the text shown to people, by a search through a constant
 * table. It keeps no state and does not ask the device, so it can be called at any time.
 */
#include "core/formatnames.h"

#include <algorithm>
#include <iterator>

namespace renderer {

namespace {

// The number is held as a plain integer, so small format numbers and the four-character codes of
// the DXT formats fit in one table.
struct FormatName {
    uint32_t format;
    std::string_view name;
};

// Depth formats that can be locked carry an "[L]". Formats are shown for information only, also those that this device
// never has.
// clang-format off
constexpr FormatName formatNames[] = {
    {0,   "unknown"},       {20,  "R8G8B8"},       {21,  "A8R8G8B8"},    {22,  "X8R8G8B8"},    {23, "R5G6B5"},
    {24,  "X1R5G5B5"},      {25,  "A1R5G5B"},      {26,  "A4R4G4B4"},    {27,  "R3G3B2"},      {28, "A8"},
    {29,  "A8R3G3B2"},      {30,  "X4R4G4B4"},     {31,  "A2B10G10R10"}, {32,  "A8B8G8R8"},    {33, "X8B8G8R8"},
    {34,  "G16R16"},        {35,  "A2R10G10B10"},  {36,  "A16B16G16R16"},{40,  "A8P8"},        {41, "P8"},
    {50,  "L8"},            {51,  "A8L8"},         {52,  "A4L4"},        {60,  "V8U8"},        {61, "L6V5U5"},
    {62,  "X8L8V8U8"},      {63,  "Q8W8V8U8"},     {64,  "V16U16"},      {67,  "A2W10V10U10"}, {70, "D16[L]"},
    {71,  "D32"},           {73,  "D15S1"},        {75,  "D24S8"},       {77,  "D24X8"},       {79, "D24X4S4"},
    {80,  "D16"},           {81,  "L16"},          {82,  "D32[L]"},      {83,  "D24FS8"},      {101, "INDEX16"},
    {102, "INDEX32"},       {110, "Q16W16V16U16"}, {111, "R16F"},        {112, "G16R16F"},     {113, "A16B16G16R16F"},
    {114, "R32F"},          {115, "G32R32F"},      {116, "A32B32G32R32F"},{117, "CxV8U8"},
    {D3DFMT_DXT1, "DXT1"},  {D3DFMT_DXT2, "DXT2"}, {D3DFMT_DXT3, "DXT3"},{D3DFMT_DXT4, "DXT4"},{D3DFMT_DXT5, "DXT5"},
};
// clang-format on

}  // namespace

// The view points to a literal and never dangles.
std::string_view formatName(D3DFORMAT format) {
    const auto found = std::ranges::find(formatNames, static_cast<uint32_t>(format), &FormatName::format);
    // 21 gives "A8R8G8B8" and 0 gives "unknown", which is a row like the others; a number without
    // a row, such as 37, gives "n/a".
    return found == std::end(formatNames) ? "n/a" : found->name;
}

}  // namespace renderer
