/*
 * Fetches a filter's results page by page and regroups them into modules of a set number of items.
 * requestResults sends for one page; takeAnswer stores its items and asks for the next until a
 * batch is full, which assembleBatch and appendBatch turn into a module. At the end of the results
 * or on a failure, finish makes a last batch of what is left over. Each request carries a number,
 * and an answer whose number is no longer the latest is dropped.
 */
#include "app/MainCenter/filter_page/result_view_model.h"

#include "app/ComponentCenter/network/open_api.h"
#include "app/MainCenter/cms_data/members.h"
#include "app/MainCenter/cms_modules/module_view.h"

namespace {

constexpr int kLine = 7;
// The third page in a row without items ends the list; a page with items starts the count again.
constexpr int kMostEmptyPages = 3;

// Those of the first module, the only one that counts. Invalid when the answer has none.
QVariant componentsOf(const QVariantMap& answer) {
  return MVHD_arrayValueForKey(Members{answer}["data"].list("moduleList").value(0), "components");
}

QVariantList itemsOf(const QVariant& component) {
  QVariantList items = Members{component}.numbered("itemMap");
  // Entries that are not dictionaries cannot be shown as items, so they take no place in a batch.
  items.removeIf([](const QVariant& item) { return !isDictionary(item); });
  return items;
}

// In whole lines, as only those are shown.
QVariantMap withItems(QVariantMap component, QVariantList items) {
  while (items.size() % kLine != 0) items.append(QVariantMap{{"title", kPlaceholderTitle}});
  // The items now fill whole lines: 40 of them have got two placeholders, which makes 42 entries
  // with the keys "0" to "41" and 6 lines. An empty list stays empty.
  QVariantMap itemMap;
  for (int index = 0; index < items.size(); ++index)
    itemMap.insert(QString::number(index), items[index]);
  component.insert({{"itemMap", itemMap}, {"line", items.size() / kLine}, {"itemNum", kLine}});
  return component;
}

QVariantMap withComponents(QVariantMap answer, const QVariantList& components) {
  QVariantMap data = answer["data"].toMap();
  // The new module carries nothing but the components, while the rest of the answer's data is
  // kept.
  data["moduleList"] = QVariantList{QVariantMap{{"components", components}}};
  answer["data"] = data;
  return answer;
}

}  // namespace

void CMSFilterResultViewModel::requestResults(const std::optional<QVariantMap>& params,
                                              Completion completion) {
  // This holds for new parameters too, so after a list has ended resetResults must come before the
  // next filter. The completion then runs before this call returns.
  if (hasAllResults() || mNoMoreResult) return finish(completion);
  if (!params && mRequestingParams.isEmpty()) return completion({}, 0, false);
  if (params) mRequestingParams = *params;
  mLastRequestFailed = false;
  mLoadPage = params ? 1 : mLoadPage + 1;
  mRequestingParams["page"] = QString::number(mLoadPage);
  mRequestCount = mRequestingParams.value("count").toLongLong();

  // The answer handlers also hold a plain this, so they must ask isLatest before they touch it:
  // self is null once the object is gone.
  const auto isLatest = [self = QPointer(this), number = ++mLatestRequest] {
    return self && self->mLatestRequest == number;
  };
  MirvoOpenApi_V3::sharedClient()->openapiCMSDataWithParam(
      mRequestingParams,
      [=, this](const QVariantMap& answer) {
        if (isLatest()) takeAnswer(answer, completion);
      },
      [=, this](const ServiceError& error) {
        if (isLatest()) takeFailure(error, completion);
      });
}

void CMSFilterResultViewModel::takeAnswer(const QVariantMap& answer, const Completion& completion) {
  const bool hasItems = !itemsOf(componentsOf(answer).toList().value(0)).isEmpty();
  mEmptyPages = hasItems ? 0 : mEmptyPages + 1;
  mNoMoreResult = mEmptyPages >= kMostEmptyPages;
  if (hasItems) mResultTemplate = answer;
  const QVariant total = answer.value("zevidTotal");
  // Stored before collectPageItems, which compares against it. A total that is missing, no number
  // or negative becomes 0, and then the total never ends the list.
  mTotalCount = isNumber(total) ? std::max<int64_t>(0, MVHD_asLongLong(total)) : 0;

  // On the third empty page, or once the total is reached, this call sends nothing and goes
  // straight to finish.
  if (!collectPageItems(answer)) return requestResults(std::nullopt, completion);
  if (hasItems) appendBatch(assembleBatch(answer));
  if (hasAllResults() || mNoMoreResult) return finish(completion);
  completion(mModuleViewModels, mTotalCount, false);
}

void CMSFilterResultViewModel::takeFailure(const ServiceError& error,
                                           const Completion& completion) {
  // Without an error the body was empty, which is how the service ends a list.
  mNoMoreResult = !error;
  mLastRequestFailed = !mNoMoreResult;
  // The next call asks for the same page again: if page 3 fails, the counter falls to 2 and is
  // raised to 3 once more.
  --mLoadPage;
  finish(completion);
}

void CMSFilterResultViewModel::finish(const Completion& completion) {
  flushCachedItems();
  // Without a batch no end is reported, so an empty result gets no end row. After a failure an end
  // is reported if there are batches, though a later call may still fetch more.
  completion(mModuleViewModels, mTotalCount, !mModuleViewModels.isEmpty());
}

bool CMSFilterResultViewModel::collectPageItems(const QVariantMap& answer) {
  const QVariant components = componentsOf(answer);
  if (!components.isValid()) return true;
  const QVariant first = components.toList().value(0);
  const QVariantList items = itemsOf(first);
  // Counts the entries as the service sent them, including those that itemsOf drops, because its
  // total is compared with this number.
  mCurrentDataCount += Members{first}.map("itemMap").size();
  if (items.isEmpty()) return false;
  // With a count of 42 and pages of 20, two pages go into the cache and the third gives 20 + 40,
  // which is enough. That page is not cached, as assembleBatch takes it from the answer.
  if (hasAllResults() || items.size() + mItemMapCache.size() >= mRequestCount) return true;
  mItemMapCache += items;
  return false;
}

QVariantMap CMSFilterResultViewModel::assembleBatch(const QVariantMap& answer) {
  QVariantList components = componentsOf(answer).toList();
  for (QVariant& component : components) {
    if (!Members{component}["itemMap"].json.isValid()) continue;
    const QVariantList page = itemsOf(component);
    // With 40 items cached and 42 wanted, the page gives its first 2 and its other 18 go into the
    // cache. If the cache already holds more than the count, need is 0: the cache goes out whole
    // and the page takes its place.
    const int64_t need = std::clamp<int64_t>(mRequestCount - mItemMapCache.size(), 0, page.size());
    // The older items come first, so the service's order is kept across batches.
    const QVariantList batch = std::exchange(mItemMapCache, page.mid(need)) + page.mid(0, need);
    qInfo("new request filter result count: %d", int(batch.size()));
    component = withItems(component.toMap(), batch);
  }
  return withComponents(answer, components);
}

void CMSFilterResultViewModel::flushCachedItems() {
  if (mItemMapCache.isEmpty()) return;
  // The answer at hand may be empty or a failure, so the last one with items lends its form.
  // Emptying the cache in the same step keeps a second finish from adding the batch twice.
  const QVariantMap first = componentsOf(mResultTemplate).toList().value(0).toMap();
  appendBatch(
      withComponents(mResultTemplate, {withItems(first, std::exchange(mItemMapCache, {}))}));
}

void CMSFilterResultViewModel::appendBatch(const QVariantMap& answer) {
  const auto model = CMSModel::initWithDictionary(answer);
  if (!model || !model->data || model->data->moduleList.isEmpty()) return;
  const auto batch = std::make_shared<CMSModuleViewModel>(model->data->moduleList.first());
  batch->type = CMSModuleTypeNormal;
  for (const ComponentViewModel& component : std::as_const(batch->dataSource))
    component->wrapsItems = true;
  mModuleViewModels.append(batch);
}

void CMSFilterResultViewModel::resetResults() {
  // Makes the running request outdated, so its answer cannot fill the lists cleared below.
  ++mLatestRequest;
  mNoMoreResult = false;
  mTotalCount = mCurrentDataCount = mLoadPage = mEmptyPages = 0;
  mModuleViewModels.clear();
  mItemMapCache.clear();
  for (CMSModuleView* view : std::exchange(mModuleViews, {})) {
    if (!view) continue;
    view->hide();
    // Deletion waits for the event loop, as the view may still be handling an event; hiding it
    // takes it off the screen at once.
    view->deleteLater();
  }
}

CMSModuleView* CMSFilterResultViewModel::moduleViewAtIndex(int index) {
  const ModuleViewModel batch = mModuleViewModels.value(index);
  if (!batch) return nullptr;
  // Looked up only after the batch is known to exist, since operator[] adds an entry. The pointer
  // turns null if the view was destroyed elsewhere, and a new one is made.
  QPointer<CMSModuleView>& view = mModuleViews[index];
  if (!view) view = CMSModuleViewFactory::createModuleViewWithViewModel(batch);
  return view;
}

void CMSFilterResultViewModel::updateModuleViewsWithWidth(qreal width) {
  CMSComponentSizeTool::sharedInstance()->calculatedComponentSize(width);
  for (CMSModuleView* view : std::as_const(mModuleViews)) {
    if (view) view->updateModuleView(false);
  }
}
