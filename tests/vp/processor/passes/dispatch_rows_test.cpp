#include "vp/processor/passes/dispatch_rows.h"

#include <gtest/gtest.h>

#include "shader/engine/shader_engine.h"
#include "standin/draw_scene.h"

namespace roz {
namespace {

// A: 480 x 270 of 16 bytes; R: 1280 x 720 of 4; T: 256 of 4; Y: 1920 x 1080 of 1.
TEST(PictureDispatches, BindWhatTheirProgramsExpect) {
  struct Row {
    const ShaderDispatchRow& row;
    u32 surfaceCount;
    std::string bindings;
  } const rows[] = {
      {kShaderOp55, 3, "c0T.1024 c1T.1024 0Y.13/int 1Y.13/int b9Y.4x518400 ~Y"},
      {kShaderOp56, 2, "c0T.1024 c1T.1024 b10Y.4x518400 b9Y.4x518400 ~Y"},
      {kShaderOp57, 7,
       "c0T.1024 c1T.1024 b12Y.2x1036800 b10Y.4x518400 b11Y.4x518400 b16Y.4x518400 b14Y.4x518400 "
       "b13Y.4x518400 b15Y.4x518400 ~Y"},
      {kShaderOp58, 5,
       "c0T.1024 c1T.1024 b13Y.4x518400 b10Y.4x518400 b12Y.4x518400 b11Y.4x518400 b14Y.4x518400 "
       "~Y"},
      {kShaderOp59, 9,
       "c0T.1024 c1T.1024 c2Y.1920 0Y.13/int 1Y.13/int b12Y.4x518400 b13Y.4x518400 b11Y.4x518400 "
       "b14Y.4x518400 b10Y.4x518400 b15Y.4x518400 ~Y"},
      {kShaderOp60, 3, "c0T.1024 c1T.1024 b12Y.4x518400 b13Y.4x518400 b14Y.4x518400 ~Y"},
      {kShaderOp72, 2, "c0T.1024 c1T.1024 0Y.34/int b0Y.16x129600 ~Y"},
      {kShaderOp106, 2, "c0T.1024 c1T.1024 0Y.26/int b9Y.4x518400 ~Y"},
      {kShaderOp107, 4, "c0T.1024 c1T.1024 0Y.26/int b12Y.4x518400 b11Y.4x518400 b10Y.4x518400 ~Y"},
      {kShaderOp123, 2, "c0T.1024 c1T.1024 b10Y.1x2073600 b11Y.4x518400 ~Y"},
      {kShaderOp124, 5,
       "c0T.1024 c1T.1024 b14Y.4x518400 b11Y.4x518400 b12Y.1x2073600 b13Y.1x2073600 b10Y.1x2073600 "
       "~Y"},
      {kShaderOp125, 8,
       "c0T.1024 c1T.1024 b17Y.4x518400 b11Y.4x518400 b12Y.1x2073600 b13Y.1x2073600 b10Y.1x2073600 "
       "b14Y.4x518400 b15Y.1x2073600 b16Y.1x2073600 ~Y"},
      {kShaderOp126, 5,
       "c0T.1024 c1T.1024 b14Y.4x518400 b10Y.1x2073600 b11Y.4x518400 b12Y.1x2073600 b13Y.1x2073600 "
       "~Y"},
      {kShaderOp141, 3, "c0T.1024 c1T.1024 0Y.26/int 1Y.26/int b10Y.4x518400 ~Y"}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.row.operation);
    DrawScene scene;
    std::vector<SurfaceBase*> surfaces(row.surfaceCount, &scene.luma);
    surfaces.insert(surfaces.end(), 2, &scene.table);
    EXPECT_EQ(RunShaderDispatch(&scene.device, row.row, surfaces, 5, 6), kResultOk);
    EXPECT_EQ(scene.log, row.bindings);
  }
}

}  // namespace
}  // namespace roz
