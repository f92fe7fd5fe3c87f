/*
 * Runs one drawing call on a new scene and compares the state it leaves with an expectation.
 * ExpectDraw checks the result and the binding log first, then the constants, then the end of the
 * command words, and finishes the frame last because the job tags are compared after that.
 */
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "gpu/commands/command_writer.h"
#include "shader/engine/shader_engine.h"
#include "standin/draw_scene.h"

namespace roz {

// What the GPU gets for one call.
struct DrawExpectation {
  const char* name;
  u32 operation;
  // May change the scene before it makes the call.
  std::function<Result(DrawScene&)> run;
  std::string bindings;  // as RecordingSurface notes them
  FloatRect position;
  std::vector<f32> texels;                   // corners 0 and 2, in the texture's own measure
  // Just the listed floats are compared, so an empty list checks nothing.
  std::vector<f32> pixel = {}, vertex = {};  // registers from 0 on; register 4
  // Compared whole, unlike the constants: an empty list demands that there are no tags.
  std::vector<u32> tags = {};                // of the job
};

inline void PrintTo(const DrawExpectation& expected, std::ostream* out) { *out << expected.name; }

// The values may be longer than the expectation but never shorter, as they are indexed without a
// check. The tolerance grows with the number: 1e-6 at 0, 6.1e-5 at 60.
inline void ExpectNear(const std::vector<f32>& values, const std::vector<f32>& expected) {
  for (u32 i = 0; i < expected.size(); ++i) {
    EXPECT_NEAR(values[i], expected[i], 1e-6f + std::abs(expected[i]) * 1e-6f) << "float " << i;
  }
}

inline void ExpectDraw(const DrawExpectation& expected) {
  DrawScene scene;
  // A failed call ends the function here, before the checks that need a submission.
  ASSERT_EQ(expected.run(scene), kResultOk);
  EXPECT_EQ(scene.device.shaderEngine->currentOperation, expected.operation);
  EXPECT_EQ(scene.log, expected.bindings);

  const FloatRect& to = expected.position;
  const std::vector<f32>& texels = expected.texels;
  // A corner takes one register, position first and texture coordinates after it. Corners 1 and 3
  // are not compared.
  ExpectNear(scene.GetVertexConstants(0, 4), {to.left, to.top, texels[0], texels[1]});
  ExpectNear(scene.GetVertexConstants(2, 4), {to.right, to.bottom, texels[2], texels[3]});
  ExpectNear(scene.GetVertexConstants(4, 4), expected.vertex);
  ExpectNear(scene.GetPixelConstants(64), expected.pixel);

  const std::vector<u32>& words = scene.device.submissions.back().words;
  EXPECT_EQ(std::vector<u32>(words.end() - 3, words.end()), (std::vector<u32>{0xC0012D00, 4, 2}));
  scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
  EXPECT_EQ(scene.device.jobTags, expected.tags);
}

}  // namespace roz
