#pragma once

#include <gtest/gtest.h>

#include <string>

namespace BrelkEngine::Testing {

/// Runs Lua code in the engine's state: `EXPECT_TRUE(RunLua("assert(1 + 1 == 2)"))`. A failure carries Lua's message.
/// Script errors no longer end the process, and the code can use two more functions:
///   near(a, b [, tolerance])  raises an error unless two numbers, vectors or quaternions are within 1e-4
///   fails(function, text)     raises an error unless the function raises one that contains the text
testing::AssertionResult RunLua(const std::string& code);

} // namespace BrelkEngine::Testing
