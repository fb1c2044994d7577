#pragma once

#include <cstdint>
#include <ostream>
#include <string>

#include "media/libnetcache/extcache/dir_parser.h"

class extblock_manager_t;

// What a walk does with the directories and files of the cache.
class visitor_t {
 public:
  virtual ~visitor_t() = default;
  virtual void before_visit_dir(const std::string& /*path*/) {}
  // False when the file is not what the visitor wants, or something fails.
  virtual bool action_on_file(const std::string& path) = 0;
  // `depth` is 1 for a directory of files.
  virtual void after_visit_dir(const std::string& /*path*/, int32_t /*depth*/) {}
};

// Visits what lies `depth` levels below `path`, until the manager ends. Files that the visitor
// refuses are passed over.
void visit(const extblock_manager_t& manager, visitor_t& visitor, const std::string& path,
           int32_t depth);

// Counts what earlier runs have stored. Removes the directories that hold nothing but a size.
class init_using_visitor : public visitor_t {
 public:
  init_using_visitor(extblock_manager_t& manager, const dir_parser_v2_t& parser)
      : m_manager(manager), m_parser(parser) {}
  void before_visit_dir(const std::string& path) override;
  bool action_on_file(const std::string& path) override;
  void after_visit_dir(const std::string& path, int32_t depth) override;

 private:
  bool init_using_bfile_ts(const std::string& path);
  bool init_using_bfile_mp4(const std::string& path);

  extblock_manager_t& m_manager;
  const dir_parser_v2_t& m_parser;
  int8_t m_flag = 0;       // of the directory's size file
  bool m_is_empty = true;  // but for that
};

// Appends stored blocks to `merged` until it has `size` bytes. Refuses a block with a gap.
class merge_visitor : public visitor_t {
 public:
  merge_visitor(const block_file_parser_t& parser, std::ostream& merged, int64_t size)
      : m_parser(parser), m_merged(merged), m_missing(size) {}
  bool action_on_file(const std::string& path) override;

 private:
  bool merge_bfile(const std::string& path, int64_t budget);

  const block_file_parser_t& m_parser;
  std::ostream& m_merged;
  int64_t m_missing;
};

// Removes files.
class delete_visitor : public visitor_t {
 public:
  bool action_on_file(const std::string& path) override;
};

// Removes files and the directories that held them.
class remove_visitor : public visitor_t {
 public:
  bool action_on_file(const std::string& path) override;
  void after_visit_dir(const std::string& path, int32_t depth) override;
};

// Removes files but no ".filesize", unless the directories go too.
class recycle_visitor : public visitor_t {
 public:
  explicit recycle_visitor(bool remove_folders) : m_remove_folders(remove_folders) {}
  bool action_on_file(const std::string& path) override;
  void after_visit_dir(const std::string& path, int32_t depth) override;

 private:
  const bool m_remove_folders;
};
