/*
 * Narrows shared metadata to a list of tags without copying its entries. A read by tag first
 * checks the list, where an undeclared tag is fatal, and then forwards to the source; iteration
 * and the totals quietly leave out what the list lacks. When the list carries no tag set,
 * everything is forwarded unfiltered. Iterators refer to the list without owning it, so it has to
 * outlive them.
 */
#include "rezaz/metadata/metadata_view.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

// Takes the place of a null list, so that access_list_ can be a reference in both cases. Being at
// namespace scope, it outlives the views that refer to it.
const MetadataAccessList kEveryTag;

class MetadataViewIterator : public MetadataIterator {
 public:
  MetadataViewIterator(std::unique_ptr<MetadataIterator> source, const MetadataAccessList& access_list)
      : source_(std::move(source)), access_list_(access_list) {
    SkipInaccessible();
  }

  void Next() override {
    source_->Next();
    SkipInaccessible();
  }

  bool Equals(const MetadataIterator& other) const override {
    // Two exhausted iterators are equal whatever they walk over, so this comes before the cast,
    // which would reject an end iterator of another type.
    if (AtEnd() && other.AtEnd()) return true;
    const auto* peer = dynamic_cast<const MetadataViewIterator*>(&other);
    return peer != nullptr && source_->Equals(*peer->source_);
  }

  const CameraMetadata::TagEntry& Get() override { return source_->Get(); }
  bool AtEnd() const override { return source_->AtEnd(); }

 private:
  // Keeps the rule that the source is either at its end or on an accessible tag. Get and AtEnd
  // rely on it, so it runs after construction and after each step.
  void SkipInaccessible() {
    if (!access_list_.tags) return;
    while (!source_->AtEnd() && !access_list_.IsAccessible(source_->Get().tag)) source_->Next();
  }

  const std::unique_ptr<MetadataIterator> source_;
  const MetadataAccessList& access_list_;
};

}  // namespace

// The condition is evaluated before the list is moved from. A list without a tag set becomes null
// and costs no allocation.
MetadataView::MetadataView(std::shared_ptr<const CameraMetadata> source, MetadataAccessList access_list)
    : MetadataView(std::move(source),
                   access_list.tags ? std::make_shared<const MetadataAccessList>(std::move(access_list)) : nullptr) {}

// access_list_ is bound from shared_access_list_, so it must stay declared after it in the class.
MetadataView::MetadataView(std::shared_ptr<const CameraMetadata> source,
                           std::shared_ptr<const MetadataAccessList> access_list)
    : source_(std::move(source)),
      shared_access_list_(std::move(access_list)),
      access_list_(shared_access_list_ != nullptr ? *shared_access_list_ : kEveryTag) {}

void MetadataView::CheckAccess(uint32_t tag) const {
  CHECK(access_list_.IsAccessible(tag)) << "Attempted to access inaccessible metadata tag: "
                                        << MetadataTagToStringSafe(tag);
}

CameraMetadata::EntryVariant MetadataView::GetEntry(uint32_t tag) const {
  CheckAccess(tag);
  return source_->GetEntry(tag);
}

size_t MetadataView::CopyInlineValues(uint32_t tag, int type, void* values) const {
  // An undeclared tag is not fatal here, unlike in GetEntry.
  return access_list_.IsAccessible(tag) ? source_->CopyInlineValues(tag, type, values) : kNotCopied;
}

int MetadataView::GetTagType(uint32_t tag) const {
  CheckAccess(tag);
  return source_->GetTagType(tag);
}

bool MetadataView::Exists(uint32_t tag) const {
  CheckAccess(tag);
  return source_->Exists(tag);
}

// A list names a handful of the source's hundred tags, so the next three ask for each instead of iterating. A source
// that is a view itself may only be asked for its own tags.
bool MetadataView::SourceHas(uint32_t tag) const {
  if (source_->GetImplementationType() != kView) return source_->Exists(tag);
  // The cast relies on kView being reported by this class. Nested views are asked level by level,
  // so a tag counts only if each list on the way down allows it.
  const auto& view = static_cast<const MetadataView&>(*source_);
  return view.access_list_.IsAccessible(tag) && view.SourceHas(tag);
}

size_t MetadataView::GetEntryCount() const {
  if (!access_list_.tags) return source_->GetEntryCount();
  return std::ranges::count_if(*access_list_.tags, [this](uint32_t tag) { return SourceHas(tag); });
}

bool MetadataView::IsEmpty() const {
  if (!access_list_.tags) return source_->IsEmpty();
  // A tag set that is present but empty makes the view empty, while an absent one forwards the
  // question.
  return std::ranges::none_of(*access_list_.tags, [this](uint32_t tag) { return SourceHas(tag); });
}

size_t MetadataView::GetDataSize() const {
  if (!access_list_.tags) return source_->GetDataSize();
  size_t size = 0;
  for (uint32_t tag : *access_list_.tags) {
    // SourceHas must come first: GetEntry on a source that is a view ends the process for a tag
    // which that view hides.
    if (SourceHas(tag)) size += GetEntryDataSize(source_->GetEntry(tag));
  }
  return size;
}

int MetadataView::GetImplementationType() const { return kView; }

std::unique_ptr<MetadataIterator> MetadataView::Begin() const {
  return std::make_unique<MetadataViewIterator>(source_->Begin(), access_list_);
}

std::unique_ptr<MetadataIterator> MetadataView::Find(uint32_t tag) const {
  CheckAccess(tag);
  return std::make_unique<MetadataViewIterator>(source_->Find(tag), access_list_);
}

// A view has no writes to shut off, and its source is const.
void MetadataView::Finalize() {}

void MetadataView::Clear() { LOG(FATAL) << "Attempted to clear MetadataView, which is read-only"; }

bool MetadataView::Erase(uint32_t) {
  LOG(FATAL) << "Attempted to erase from MetadataView, which is read-only";
  std::abort();
}

InsertOrUpdateResult MetadataView::InsertOrUpdate(uint32_t, const EntryVariant&, int) {
  LOG(FATAL) << "MetadataView doesn't support InsertOrUpdate method";
  std::abort();
}

}  // namespace rezaz
