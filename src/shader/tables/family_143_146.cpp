#include "shader/tables/family_tables.h"
#include "shader/tables/table_data.h"

namespace roz::shader_tables {

// These families process pictures with compute kernels; only a few operations are left here.
namespace {

constexpr VertexRow kVertexRows143[] = {/* kVs1A */ {228, 0xC0081}};

// {operation, bytes, resources, {arithmetic, fetch, flow control, vector registers}}.
constexpr PixelRow kPixelRows143[] = {{45, 56, 0xC0040, {6, 1, 3, 4}}};

// {operation, bytes, resources, threads x, threads y, local bytes, layout, buffer slots,
// {arithmetic, fetch, flow control, vector registers}, control}.
// clang-format off
constexpr ComputeRow kComputeRows143[] = {
    { 72,  148, 0xC0101, 256, 1, 0, kSampledToOne, {0},         {  9,  2,  13,  6}},
    {171, 1428, 0xC0144, 256, 0, 0, kTwoConstants, {12, 1},     {143, 14, 109, 20}, 0x200980},
    {172,  592, 0xC0145, 256, 0, 0, kSampled,      {},          { 44, 10,  57, 21}},
    {176, 1188, 0xC01C5, 256, 0, 0, kTwoConstants, {12, 13, 1}, {119, 13,  81, 22}, 0x200980},
    {177, 1120, 0xC01C4, 256, 0, 0, kSampled,      {12},        {134, 12,  59, 20}},
};

constexpr ComputeRow kComputeRows146[] = {
    {171, 1720, 0x600C0144, 256, 0, 0, kTwoConstants, {12, 1},     {136, 14, 136, 20}, 0x200980},
    {172,  912, 0x600C0144, 256, 0, 0, kSampled,      {},          { 62, 10,  52, 20}},
    {176, 1476, 0x600C0204, 256, 0, 0, kTwoConstants, {12, 13, 1}, {126, 13,  89, 20}, 0x200980},
    {177, 1392, 0x600C01C4, 256, 0, 0, kSampled,      {12},        {148, 12,  57, 19}},
};
// clang-format on

constexpr TableData<std::size(kPixelRows143), std::size(kComputeRows143)> kData143(kVertexRows143,
                                                                                   kPixelRows143,
                                                                                   kComputeRows143,
                                                                                   {});
constexpr TableData<0, std::size(kComputeRows146)> kData146({}, {}, kComputeRows146, {});

}  // namespace

constinit const ShaderTable& kTable143 = kData143.table;
constinit const ShaderTable& kTable146 = kData146.table;

}  // namespace roz::shader_tables
