#pragma once

// What the native core calls on its own threads.

// Kind 1 is an ordinary line, kind 2 one for the play log too; others are dropped.
void MXCoreNativeLogCallback(int kind, const char* text);
void MXCoreZlogCallback(const char* text);

// The application has no peer-to-peer engine: nothing is set, and every answer stays empty.
void MXCoreP2PSetCallback(const char* name, const char* value);
void MXCoreP2PGetCallback(const char* name, const char* value, char* buffer, int length);
