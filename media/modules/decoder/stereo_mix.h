#pragma once

struct AVFrame;

// Makes two channels of those that belong to no known loudspeakers, as in ambisonic sound: no
// output could convert them. All other sound, and what fails, stays as it is.
void MixToStereo(AVFrame& frame);
