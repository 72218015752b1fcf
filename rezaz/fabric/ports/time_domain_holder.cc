/*
 * Links holders by raw pointers in both directions and pushes a domain from a provider down
 * through its consumers. A link made before the domain is known carries it later, when SetDomain
 * recurses; a link made afterwards carries it at once. A holder takes a domain only once.
 */
#include "rezaz/fabric/ports/time_domain_holder.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

TimeDomainHolder::~TimeDomainHolder() {
  if (provider_ != nullptr) std::erase(provider_->consumers_, this);
  for (TimeDomainHolder* consumer : consumers_) consumer->provider_ = nullptr;
}

Status TimeDomainHolder::AddConsumer(TimeDomainHolder& consumer) {
  if (consumer.provider_ != nullptr) return FailedPreconditionErrorBuilder() << "consumer already has provider";
  if (consumer.domain_ != nullptr) {
    return FailedPreconditionErrorBuilder() << "consumer already has domain set to: " << consumer.domain_;
  }
  // Asks the whole subtree behind the consumer before any pointer changes, so a refusal leaves
  // both holders as they were.
  if (domain_ != nullptr) RETURN_IF_ERROR(consumer.CheckDomain(*domain_));
  consumer.provider_ = this;
  consumers_.push_back(&consumer);
  return domain_ != nullptr ? consumer.SetDomain(domain_) : OkStatus();
}

Status TimeDomainHolder::CheckDomain(const TimeDomain& domain) const {
  if (check_) RETURN_IF_ERROR(check_(domain));
  for (const TimeDomainHolder* consumer : consumers_) {
    RETURN_IF_ERROR(consumer->CheckDomain(domain));
  }
  return OkStatus();
}

Status TimeDomainHolder::SetDomain(std::shared_ptr<TimeDomain> domain) {
  if (domain_ != nullptr) return FailedPreconditionErrorBuilder() << "domain already set to: " << domain_;
  domain_ = std::move(domain);
  for (TimeDomainHolder* consumer : consumers_) {
    RETURN_IF_ERROR(consumer->SetDomain(domain_));
  }
  return OkStatus();
}

}  // namespace rezaz
