#pragma once

// For a program that plays films, before it starts any thread.
//
// Every film has threads of its own, the allocator spreads them over many arenas, and each arena
// keeps what was freed in it: the program would grow with every film to several times its need. So
// there is one arena. It grows within a stretch of addresses for which the system is asked to give
// large pages: a film takes tens of megabytes, and to get them page by page costs the first picture
// much of its time.
void UseOneMemoryArena();

// What a film has freed lies between blocks that are still used, and would stay with the program.
// This gives it back, but no thread can take memory meanwhile, for up to a quarter of a second.
void ReturnFreeMemory();
