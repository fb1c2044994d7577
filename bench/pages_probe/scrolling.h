#pragma once

// Scrolls a filter page of the service to its end, and prints how long the frames took.
void measureScrolling();
