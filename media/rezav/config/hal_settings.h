#pragma once

#include <cstdint>

// Gets decoded frames and display events from the video output, on the video consumer's thread.
using RenderCallback = void (*)(void* context, int event, void* record);

// What the player interface hands down for the output devices.
struct HalSettings {
  int32_t visionIndex = 0;
  int32_t colorBlindType = 0;
  int32_t colorBlindLevel = 0;
  int32_t bluetoothMode = 0;
  int32_t nightModeLevel = 0;
  int32_t useNewMetal = -1;  // -1: not set
  int32_t localHdrVersion = 0;
  int32_t renderHalf = 0;
  int32_t renderCutMode = 0;
  float renderCutValues[2]{};
  void* renderSurface = nullptr;  // the context of the render callback
  RenderCallback renderCallback = nullptr;
  // The callback reads each plane where it lies, which saves the output a copy of every picture.
  bool renderReadsPlanes = false;
  void* audioOutput = nullptr;
};
