#pragma once

#include "shader/tables/table_rows.h"

namespace roz::shader_tables {

// {operation, vertex program, pixel inputs, colour targets, layout, input control, export gap}.
// clang-format off
inline constexpr GraphicsRow kGraphicsRows[] = {
    // Deinterlacing, scaling, colour and detail of pictures.
    {  1, kVs1C, 1, 3, kStandard},            {  2, kVs1A, 1, 2, kStandard, 0x202},
    {  3, kVs1C, 1, 3, kStandard},            {  4, kVs1A, 1, 2, kStandard, 0x202},
    {  5, kVs1C, 1, 2, kOneTexture},          {  6, kVs2A, 2, 1, kOneTexture},
    {  7, kVs2A, 2, 1, kOneTexture},          {  8, kVs2A, 2, 1, kStandard},
    {  9, kVs3B, 3, 2, kStandard},            { 10, kVs1A, 1, 2, kStandard},
    { 11, kVs2A, 2, 2, kNoConstants},         { 12, kVs1A, 1, 6, kStandard},
    { 13, kVs2A, 2, 6, kNoConstants},         { 14, kVs1A, 1, 2, kStandard},
    { 15, kVs1A, 1, 8, kStandard},            { 16, kVs1A, 1, 8, kStandard},
    { 17, kVs1A, 1, 1, kStandard, 0x302},     { 18, kVs1A, 1, 1, kStandard},
    { 19, kVs1A, 1, 1, kSamplerTable, 0x302}, { 20, kVs1A, 1, 1, kSamplerTable},
    { 21, kVs1A, 1, 1, kOneTexture},          { 22, kVs4A, 4, 3, kStandard, 2, 0},
    { 23, kVs1A, 1, 2, kStandard, 0x202},     { 24, kVs3C, 3, 1, kStandard},
    { 25, kVs1D, 1, 1, kTwoSamplersOnly},     { 26, kVs1D, 1, 1, kTwoSamplersOnly},
    { 27, kVs2B, 2, 1, kTwoSamplersOnly},     { 28, kVs1C, 1, 2, kNoConstants},
    { 29, kVs1A, 1, 1, kStandard, 0x202},     { 30, kVs1A, 1, 1, kNoConstants},
    { 31, kVs3A, 3, 2, kStandard},            { 32, kVs3A, 3, 1, kStandard},
    { 33, kVs1A, 1, 1, kStandard, 0x302},     { 34, kVs1A, 1, 1, kStandard},
    { 35, kVs1A, 1, 1, kStandard},            { 36, kVs1A, 1, 1, kStandard},
    { 37, kVs1A, 1, 1, kStandard},            { 38, kVs1A, 1, 1, kStandard},
    { 39, kVs1B, 1, 1, kTwoSamplers},         { 40, kVs1B, 1, 1, kSamplerTable},
    { 41, kVs1A, 1, 1, kStandard},            { 42, kVs1A, 1, 1, kTwoSamplersOnly},
    { 43, kVs1A, 1, 1, kNoConstants},         { 44, kVs1A, 1, 1, kNoConstants, 0x202},
    { 45, kVs1A, 0, 1, kConstantsOnly},       { 46, kVs1E, 1, 1, kSamplerTable},
    { 47, kVs1A, 1, 1, kStandard},            { 48, kVs1A, 1, 2, kStandard},
    { 49, kVs1B, 1, 1, kSamplerTable},        { 50, kVs2C, 2, 2, kOneTexture},
    { 51, kVs1B, 1, 1, kNoConstants},         { 52, kVs1A, 1, 1, kStandard},
    { 53, kVs1A, 1, 1, kStandard},            { 54, kVs1A, 1, 1, kStandard},
    { 61, kVs1A, 1, 1, kSamplerTable},        { 62, kVs1A, 1, 1, kStandard},
    { 63, kVs1A, 1, 1, kStandard},            { 64, kVs1B, 1, 1, kStandard},
    { 65, kVs1A, 1, 1, kStandard},            { 66, kVs1A, 1, 1, kStandard},
    { 67, kVs1A, 1, 1, kStandard},            { 68, kVs1B, 1, 1, kStandard, 0x302},
    { 69, kVs1B, 1, 1, kNoConstants},         { 70, kVs1C, 1, 1, kStandard},
    { 71, kVs1A, 1, 1, kStandard, 0x202},     { 76, kVs1A, 0, 1, kStandard, 0x302},
    { 77, kVs1A, 0, 1, kStandard, 0x302},     { 78, kVs1A, 0, 1, kTwoSamplers, 0x302},
    { 79, kVs1A, 0, 1, kStandard, 0x302},     { 80, kVs1A, 0, 1, kTwoSamplers, 0x302},
    { 81, kVs1A, 0, 1, kStandard, 0x302},     { 86, kVs2D, 2, 3, kStandard},
    {105, kVs1A, 1, 1, kStandard},            {110, kVs1A, 1, 1, kStandard},
    {111, kVs1A, 1, 1, kStandard},            {194, kVs1A, 0, 1, kTwoSamplers, 0x302},
    {195, kVs1A, 0, 1, kStandard, 0x302},

    // Composition: background, videos and pictures into one surface.
    {204, kVsPassThrough, 1, 1, kStandard},      {205, kVsPassThrough, 2, 1, kStandard},
    {206, kVsPassThrough, 2, 1, kStandard},      {207, kVsPassThrough, 3, 1, kStandard},
    {208, kVsPassThrough, 2, 1, kStandard},      {209, kVsPassThrough, 3, 1, kStandard},
    {210, kVsPassThrough, 3, 1, kStandard},      {211, kVsPassThrough, 4, 1, kStandard},
    {212, kVsPassThrough, 2, 1, kStandard},      {213, kVsPassThrough, 2, 1, kStandard},
    {214, kVsPassThrough, 3, 1, kStandard},      {215, kVsPassThrough, 3, 1, kStandard},
    {216, kVsPassThrough, 1, 1, kStandard},      {217, kVsPassThrough, 2, 1, kStandard},
    {218, kVsPassThrough, 2, 1, kStandard},      {219, kVsPassThrough, 3, 1, kStandard},
    {220, kVsPassThrough, 0, 1, kConstantsOnly}, {221, kVsPassThrough, 1, 1, kStandard},
    {222, kVsPassThrough, 1, 1, kStandard},      {223, kVsPassThrough, 2, 1, kStandard},
    {224, kVsPassThrough, 1, 1, kStandard},      {225, kVsPassThrough, 1, 1, kStandard},
    {226, kVsPassThrough, 2, 1, kStandard},      {227, kVsPassThrough, 2, 1, kStandard},
    {228, kVsPassThrough, 2, 1, kStandard},      {229, kVsPassThrough, 1, 1, kStandard},
    {255, kVsPassThrough, 1, 3, kStandard},      {256, kVsPassThrough, 2, 3, kStandard},
    {257, kVsPassThrough, 2, 3, kStandard},      {258, kVsPassThrough, 2, 3, kStandard},
    {259, kVsPassThrough, 1, 3, kStandard},      {260, kVsPassThrough, 0, 3, kConstantsOnly, 2, 1},
    {261, kVsPassThrough, 1, 3, kStandard},      {262, kVsPassThrough, 1, 3, kStandard},
    {263, kVsPassThrough, 1, 3, kStandard},      {264, kVsPassThrough, 1, 1, kStandard},
    {265, kVsPassThrough, 2, 1, kStandard},      {266, kVsPassThrough, 2, 1, kStandard},
    {267, kVsPassThrough, 3, 1, kStandard},      {268, kVsPassThrough, 2, 1, kStandard},
    {269, kVsPassThrough, 3, 1, kStandard},      {270, kVsPassThrough, 3, 1, kStandard},
    {271, kVsPassThrough, 4, 1, kStandard},      {272, kVsPassThrough, 2, 1, kStandard},
    {273, kVsPassThrough, 2, 1, kStandard},      {274, kVsPassThrough, 3, 1, kStandard},
    {275, kVsPassThrough, 3, 1, kStandard},      {276, kVsPassThrough, 1, 1, kStandard},
    {277, kVsPassThrough, 2, 1, kStandard},      {278, kVsPassThrough, 2, 1, kStandard},
    {279, kVsPassThrough, 3, 1, kStandard},      {280, kVsPassThrough, 1, 3, kStandard},
    {281, kVsPassThrough, 1, 1, kStandard},
};
// clang-format on

}  // namespace roz::shader_tables
