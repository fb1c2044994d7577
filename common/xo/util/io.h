#pragma once

#include <cstdint>
#include <string>

#include "common/xo/util/message_block.h"

namespace xo::common {

/// No std::exception: it has to be caught by its name.
class Io_Exception {
 public:
  Io_Exception(const std::string& title, const std::string& detail)
      : mMessage(title + ":  " + detail) {}
  virtual ~Io_Exception() = default;

  virtual const char* what() const { return mMessage.c_str(); }

 private:
  std::string mMessage;
};

/// A stream with random access. Numbers are big-endian. All but `read` and `write` throw
/// Io_Exception when not every byte is transferred.
class Io {
 public:
  enum Seek_Mode { FROM_START = 0, FROM_END = 1, FROM_CURRENT = 2 };

  virtual ~Io() = default;

  /// Both return the bytes transferred, or -1.
  virtual int read(void* dst, int len) const = 0;
  virtual int write(const void* src, int len) = 0;
  /// Returns the new position, which is never outside the content.
  virtual long long seek(long long offset, Seek_Mode mode) const = 0;
  virtual long long tell() const = 0;
  virtual long long size() const = 0;
  virtual bool eof() const { return tell() >= size(); }

  virtual uint8_t read_uint8() const { return static_cast<uint8_t>(read_number(1)); }
  virtual uint16_t read_uint16() const { return static_cast<uint16_t>(read_number(2)); }
  virtual uint32_t read_uint32() const { return static_cast<uint32_t>(read_number(4)); }
  virtual uint64_t read_uint64() const { return read_number(8); }
  virtual void write_uint8(uint8_t value) { write_number(value, 1); }
  virtual void write_uint16(uint16_t value) { write_number(value, 2); }
  virtual void write_uint32(uint32_t value) { write_number(value, 4); }
  virtual void write_uint64(uint64_t value) { write_number(value, 8); }

  /// A 32-bit length and the bytes. Reading ends with the content, the text at its first zero.
  virtual std::string read_string() const;
  virtual void write_string(const std::string& text);

  virtual int read_ex(void* dst, int len) const;
  virtual int write_ex(const void* src, int len);

 private:
  uint64_t read_number(int bytes) const;
  void write_number(uint64_t value, int bytes);
};

/// An Io over a message block, its own or a lent one.
class Memory_Io : public Io {
 public:
  /// The capacity grows in multiples of `step`.
  explicit Memory_Io(unsigned short step) : mStep(step) {}
  /// Writes into `data`, from its first byte on.
  Memory_Io(char* data, unsigned len, bool owns) : mOwnBlock(data, len, owns) {}
  /// Reads `data`, and never writes.
  Memory_Io(const char* data, unsigned len, bool owns);
  /// The block must outlive this.
  Memory_Io(Message_Block& block, bool append);
  Memory_Io(const Memory_Io&) = delete;

  int read(void* dst, int len) const override;
  int write(const void* src, int len) override;
  long long seek(long long offset, Seek_Mode mode) const override;
  long long tell() const override { return mPosition; }
  long long size() const override { return static_cast<long long>(mBlock.length()); }

  /// Makes room for `n` bytes, and ends the content at the position, which moves back to `n` when
  /// it is beyond.
  virtual bool resize(int n);
  /// Makes room for `n` bytes.
  bool enlarge(int n);
  void swap(Memory_Io& other) noexcept;

 private:
  unsigned short mStep = 1024;
  mutable int mPosition = 0;
  bool mReadOnly = false;
  Message_Block mOwnBlock;
  Message_Block& mBlock = mOwnBlock;
};

}  // namespace xo::common
