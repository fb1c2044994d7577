#pragma once

// Makes the video and audio consumers and the file output known to all engines of the process.
void RegisterOutputConsumers();
