#pragma once

// Makes all modules and components known to the framework, and the action manager to the cache's
// loaders. Call it before the first engine is made; from any thread, and as often as you like.
void RegisterMediaModules();
