#pragma once

#include "app/DB/play_log_item_model.h"

class PlayerModel;

// The id under which the history keeps the video now playing. Each language is a video of its own,
// and the id that was asked for leads to all of them.
QString historyIdOf(const PlayerModel& model);

// The ids in a play information's list: the episodes of a show, or the videos of an album.
QStringList listedVideos(const QVariantMap& playInformation);

// The history entry of the video now playing, at this second.
NUVPlayLogItemModel initWithPlayModel(const PlayerModel& model, int64_t playTime);

// The entry in the words of the service's play log.
QVariantMap dictionaryForUpload(const NUVPlayLogItemModel& item);
