#pragma once

// Makes the sourcer for adaptive streams, and behind it the one for all that FFmpeg opens, known to
// every engine. Once is enough; more does no harm.
void RegisterSourcers();
