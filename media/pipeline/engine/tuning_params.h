#pragma once

// Takes the groups that the player's parameters hold into an engine's environment. A group is
// replaced whole.

class AMessage;
class TuningGroups;

// Output buffers, speed control, loading, monitor and connections.
void StoreBufferTuning(const AMessage& params, TuningGroups& groups);
// The bitrate controllers, and the buffer that extends onto the disk.
void StoreBitrateTuning(const AMessage& params, TuningGroups& groups);
