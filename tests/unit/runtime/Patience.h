#pragma once

#include <chrono>

// How long a test waits for what should happen at once: a machine that is busy with other things may take its time. What must not
// happen goes on for longer, so that the two can be told apart.
inline constexpr std::chrono::seconds Patience(30);
