#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace mxget {

/// What a service tells about a video, and about the segments of the stream that is downloaded.
struct mvpn_video_info_ext {
  struct file {
    int no = 0;
    int64_t seconds = 0;
    double start = 0;  // seconds from the beginning of the video
    int64_t size = 0;
    int64_t offset = 0;  // bytes of all earlier segments
    std::string fileId;
    std::string url;      // as the service named it
    std::string realUrl;  // where that led

    bool operator<(const file& other) const { return no < other.no; }
  };

  /// Grows the list to hold it. The caller bounds `n`, which comes from a service.
  file& file_info_at(int n) {
    const auto index = static_cast<size_t>(n);
    if (files.size() <= index) files.resize(index + 1);
    files[index].no = n;
    return files[index];
  }

  std::string pageUrl;
  std::string vid;
  std::string title;
  std::string durationText;
  std::string category;
  std::string showId;
  std::string copyright;
  std::string logo;
  std::string language;
  std::string stage;
  std::string videoType;
  std::string ownerId;
  int downloadPermission = 3;
  int head = -1;  // seconds of opening and closing credits
  int tail = -1;

  std::string bestDefinition = "flv";
  std::string destinationDefinition;
  uint64_t totalSize = 0;
  float duration = 0;  // seconds
  std::string firstFileId;
  std::vector<file> files;  // sorted by number

  // The request, and who the service took its sender for.
  std::string requestUrl;
  std::string clientKey;
  std::string peerId;
  std::string psid;
  std::string clientAddress;
  std::string uid;
  std::string vip;

  // From the old playlist service only.
  std::string sid;
  std::string token;
  std::string ev;
  std::string ctype;
  std::string clientIp;
  std::string decodedFileId;
};

}  // namespace mxget
