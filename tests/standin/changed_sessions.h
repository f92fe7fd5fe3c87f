#pragma once

#include <gtest/gtest.h>

#include <initializer_list>

#include "gpu/family/gpu_variant.h"
#include "standin/changed_calls.h"
#include "standin/sample_stream.h"

namespace roz {

// What an application does on a host, again and again. Each part goes on whatever fails in it.
class ApplicationSession {
 public:
  virtual ~ApplicationSession() = default;
  virtual bool Open() = 0;
  virtual bool Play() = 0;  // false: something failed, or came out wrong
  virtual void Close() = 0;
};

// However an application changes a few of its values, the next good call works: in every third run
// after a session that was changed from its start, else in the same one.
inline void PlayChangedSessions(ApplicationSession& session, ChangedCalls& changes, u32 firstSeed,
                                u32 runs) {
  changes.Start(0, 0);
  ASSERT_TRUE(session.Open());
  const u32 openValues = changes.Stop();
  changes.Start(0, 0);
  ASSERT_TRUE(session.Play());
  const u32 playValues = changes.Stop();

  for (u32 seed = firstSeed; seed < firstSeed + runs; ++seed) {
    const bool isWhole = seed % 3 == 0;
    if (isWhole) session.Close();
    changes.Start(seed, isWhole ? openValues + playValues : playValues);
    if (isWhole) session.Open();
    session.Play();
    changes.Stop();
    SCOPED_TRACE(testing::Message() << "seed " << seed << ": " << changes.changes);
    if (isWhole) {
      session.Close();
      ASSERT_TRUE(session.Open());
    }
    ASSERT_TRUE(session.Play());
  }
  session.Close();
}

// With every codec that each GPU has; no two runs are alike.
template <class Session>
void PlayChangedSessionsOn(std::initializer_list<GpuVariant> variants) {
  constexpr u32 kRuns = 20;
  u32 seed = 1;
  for (const GpuVariant variant : variants) {
    for (const SampleStream& stream : GetSampleStreams()) {
      SCOPED_TRACE(testing::Message() << u32(variant) << ", " << stream.name);
      Session session(variant, stream);
      if (!session.IsOffered()) continue;
      PlayChangedSessions(session, session.GetChanges(), seed, kRuns);
      ASSERT_FALSE(testing::Test::HasFatalFailure());
      seed += kRuns;
    }
  }
}

}  // namespace roz
