#pragma once

#include "app/kit/rows_view.h"

// A word, after its rank's picture if it has one.
class NUVSearchTableRowView : public QWidget {
 public:
  NUVSearchTableRowView(const QString& word, const QPixmap& rank);

  void setSelected(bool selected) { setAutoFillBackground(selected); }
};

// The search popup's list of words. It does not scroll: what does not fit is cut off.
class WordTable : public kit::RowsView {
 public:
  static constexpr int kRowPitch = 33;

  WordTable(bool ranked, QWidget* parent);

  void setWords(const QStringList& words);
  const QStringList& words() const { return mWords; }
  // The null text when no row is selected.
  QString selectedWord() const { return mWords.value(selectedRow()); }
  // -1 when none can be seen.
  int lastVisibleRow() const;

 protected:
  void wheelEvent(QWheelEvent*) override {}

 private:
  void showSelection();

  QStringList mWords;
};
