#pragma once

#include <string>
#include <string_view>

// The cache stores content under a file id, so that it is found again through another host or with
// another signature. An id names a folder: what can't is treated as not found. Any thread.

// What follows "/fileid/" in the path.
bool mv_file_id_from_path(std::string_view url, std::string* id);
// The parameter "mvfile_id".
bool mv_file_id_from_query(std::string_view url, std::string* id);
// For a URL of which nothing is known: its MurmurHash64B, in decimal.
std::string mv_file_id_from_hash(std::string_view url);
// An id that no other content has.
std::string mv_make_fallback_file_id();

// The folder of a stream's segments, from "vid=" and "&streamtypecode=". This one is not checked.
// Without "vid=" it begins with kNoVid.
std::string mv_vid_key(std::string_view url);
constexpr std::string_view kNoVid = "NOVID";
