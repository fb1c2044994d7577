// The pages, and a film from one of them.

#include <span>

#include "tests/desktop/places.h"
#include "tests/tour/colours.h"
#include "tests/tour/tour.h"

namespace tour {
namespace {

namespace main_window = desktop::main_window;

// One grey area is enough to fail, so a page whose pictures are still placeholders does not count
// as shown.
bool showsPosters(const Viewer& viewer, std::span<const Area> posters) {
  return std::ranges::all_of(posters, [&](Area area) { return viewer.shows(area, isColourful); });
}

}  // namespace

void Tour::browse() {
  using namespace main_window;
  mViewer.turnTo(main_window::kTitle);
  mViewer.await("the home page has posters", [&] { return showsPosters(mViewer, kHomePosters); });

  // Taken after the posters have come: one that loaded later would change the picture too and pass
  // for scrolling.
  const desktop::Picture top = mViewer.look(kHomePosters[3]);
  mViewer.screen.press("Next");
  mViewer.await("the page scrolls by keys", [&] { return mViewer.look(kHomePosters[3]) != top; });
  // "Next" and "Prior" are X's names for Page Down and Page Up; this one goes back up before the
  // channel is clicked.
  mViewer.screen.press("Prior");

  // The viewer's own channel comes with the online list, and moves the others down.
  mViewer.insist(
      "the film channel has posters", [&] { mViewer.click(kFilmChannel); },
      [&] {
        // Posters alone could still be those of the home page, so the request for the channel must
        // have been made as well.
        return mViewer.asked("/columnbus", "电影") && showsPosters(mViewer, kChannelPosters);
      });

  mViewer.click(kAllFilms);
  // The request shows that the right list was asked for. Colour among the rows would mean that
  // pictures still lie where the filters belong, so the posters count only without it.
  mViewer.await("the filter page has posters below its rows", [&] {
    return mViewer.asked("mirvo.content.shows.by_category.mininuv.new", "电影") &&
           mViewer.look(kFilterRows).count(isColourful) == 0 &&
           showsPosters(mViewer, kFilterPosters);
  });
}

// Only a sample has several of both.
void Tour::switchQualityAndLanguage() {
  using namespace desktop::play_window;
  // Made now, so that none of the client's time-outs runs meanwhile.
  service::FilmLibrary& films = mStage.service().films();
  for (const char* id : {service::samples::kFilm, service::samples::kFilmInEnglish}) {
    for (const std::string& name : films.filmNames(films.catalogue()->find(id).value())) {
      require("the sample can be made", films.find(name) != nullptr);
    }
  }
  // Goes on from the filter page on which browse() ends; its first poster must be the film awaited
  // next.
  mViewer.click(main_window::kFilterPosters[0].centre());
  mViewer.turnTo("远山来信");
  mViewer.await("the film is shown", [&] { return mViewer.shows(kLandscape, isColourful); });
  // A still picture would pass the check for colour as well, so motion is awaited separately.
  mViewer.awaitMotion(kLandscape);

  // Switches by the button and the choice in its menu. The segments must not have been asked for
  // before; otherwise the request awaited afterwards could be an old one and would prove nothing.
  const auto switchTo = [&](const std::string& segments, Point button, Point choice) {
    require(segments + " is not played at first", !mViewer.asked("/media/", segments));
    mViewer.choose(button, choice);
    mViewer.await(segments + " is fetched", [&] { return mViewer.asked("/media/", segments); });
  };
  switchTo(std::string(service::samples::kFilm) + "/", kQuality, kBestQuality);
  // Until then the window refuses another switch.
  mViewer.await("the switch ends",
                [&] { return std::ranges::count(mStage.output(), "qualitySwitchEnd") > 0; });
  mViewer.awaitMotion(kLandscape);
  // The language is switched with the better quality already playing, and the film has to move
  // again afterwards.
  switchTo(service::samples::kFilmInEnglish, kLanguage, kSecondLanguage);
  mViewer.awaitMotion(kLandscape);
  mViewer.closeWindow();
}

// In the second language, as the film before.
void Tour::followDubbedSeries() {
  using namespace desktop::play_window;
  // An episode counts as playing when its window has the title, its segments in the second
  // language were fetched and the picture moves. Number 2 looks for the title "第2集".
  const auto awaitEpisode = [&](int number) {
    const std::string episode = service::samples::episodeId(service::samples::kDubbedShow, number);
    mViewer.turnTo("第" + std::to_string(number) + "集");
    mViewer.await(episode + " is fetched in the second language",
                  [&] { return mViewer.asked("/media/", service::samples::inEnglish(episode)); });
    mViewer.awaitMotion(kLandscape);
  };
  // Nothing here chooses a language, so switchQualityAndLanguage() has to come first.
  mViewer.turnTo(main_window::kTitle);
  // The shortcut opens the window for an address, in which "id_" and an episode's id are entered
  // instead of a link.
  mViewer.screen.press("Control_L+u");
  mViewer.turnTo("打开网址");
  mViewer.enter("id_" + service::samples::episodeId(service::samples::kDubbedShow, 1));
  awaitEpisode(1);
  // The second episode comes by the button. The third has to follow by itself, when the last
  // twentieth of the second has run out after the click at 0.95.
  mViewer.click(kNextEpisode);
  awaitEpisode(2);
  mViewer.click(onProgressBar(0.95));
  awaitEpisode(3);
  mViewer.closeWindow();
}

}  // namespace tour
