// What the base classes of the copy handlers do by hand.

#include <algorithm>
#include <vector>

#include "Cli/Session.h"

namespace Cli::Session {

using Mox::Entity;
using Mox::Ptr;

namespace {

std::vector<std::uint32_t> numbersOf(EntityCopyGlobalSessionHandler const& handler) {
  std::vector<std::uint32_t> numbers;
  for (Mox::MapIterator at(handler.postAttributeCopy()); at; at.advance()) {
    numbers.push_back(static_cast<PostCopyAttribute&>(*at.member()).index());
  }
  return numbers;
}

}  // namespace

bool EntityCopyHandler::handleEntity(Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                                     Ptr<Entity const> const& src, Mox::String8 path) {
  return Mox::ValidPtr<EntityCopy>(ec)->doCopyEntityAttrs(dest, src, std::move(path), nullptr);
}

Ptr<Entity> EntityCopyHandler::resolveEntityPtr(Ptr<Entity> const& entity) { return entity; }

Ptr<PostCopyAttribute> EntityCopyGlobalSessionHandler::postAttributeCopyEnq(
    Ptr<Entity> const& dest, Ptr<Entity const> const& src, Mox::String8 path,
    Mox::Name attributeName) {
  auto const numbers = numbersOf(*this);
  std::uint32_t const next = numbers.empty() ? 0 : std::ranges::max(numbers) + 1;
  if (!numbers.empty() && next == 0) {
    Mox::throwRangeException("postAttributeCopy has no number behind its highest");
  }
  return postAttributeCopyIs(next, dest, src, std::move(path), std::move(attributeName));
}

Ptr<PostCopyAttribute> EntityCopyGlobalSessionHandler::postAttributeCopyDeq() {
  auto const numbers = numbersOf(*this);
  return numbers.empty() ? nullptr : postAttributeCopyDel(std::ranges::min(numbers));
}

}  // namespace Cli::Session
