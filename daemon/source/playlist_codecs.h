#pragma once

// How the old playlist service hides session values. Keys are 8 bytes; an output holds the input's
// length rounded up to a multiple of 8. Any thread may call.
namespace mxget {

/// Fills the last block up with zeros. The number of bytes written, or -1.
int des_encrypt(const char* input, int length, char* output, const char* key);
/// Fills the last block up with blanks. The number of these, or -1.
int des_decrypt(const char* input, int length, char* output, const char* key);

/// Copies the service's key and a NUL into `out`, and returns it. Null for a type other than 11, 13
/// and 16. Selector 1 is a type's first key, 0 its second.
char* mvpn_key(int type, int selector, char* out);

}  // namespace mxget
