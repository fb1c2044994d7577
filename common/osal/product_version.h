#pragma once

// What both programs call the product's version when servers or people ask.
inline constexpr char kProductVersion[] = "1.0.0";
