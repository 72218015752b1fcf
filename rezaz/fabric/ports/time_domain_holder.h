// How ports learn in which time domain their frames are numbered.
#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/fabric/frame/time_domain.h"

namespace rezaz {

// Hands a time domain on from port to port while a graph is built, also when it becomes known last. A node where a
// sequence begins has one with its domain, and gives it to its outputs as their source. Not thread-safe.
class TimeDomainHolder {
 public:
  using DomainCheck = std::function<Status(const TimeDomain& domain)>;

  TimeDomainHolder() = default;
  explicit TimeDomainHolder(std::shared_ptr<TimeDomain> domain) : domain_(std::move(domain)) {}

  // Unlinks from provider and consumers: a node whose connection failed ends while the rest of its graph lives on.
  ~TimeDomainHolder();
  TimeDomainHolder(const TimeDomainHolder&) = delete;
  TimeDomainHolder& operator=(const TimeDomainHolder&) = delete;

  // The consumer gets this holder's domain, now or when it is set. FailedPrecondition when it has a provider or a
  // domain already; the error of a check that it or a holder behind it has. Nothing is linked then.
  Status AddConsumer(TimeDomainHolder& consumer);

  // Reaches all consumers. FailedPrecondition the second time.
  Status SetDomain(std::shared_ptr<TimeDomain> domain);

  // Asked by AddConsumer before a domain reaches this holder. A node keeps the ports of a group in one domain by it.
  void SetDomainCheck(DomainCheck check) { check_ = std::move(check); }

  const std::shared_ptr<TimeDomain>& domain() const { return domain_; }  // may be null

 private:
  Status CheckDomain(const TimeDomain& domain) const;

  std::shared_ptr<TimeDomain> domain_;
  TimeDomainHolder* provider_ = nullptr;
  std::vector<TimeDomainHolder*> consumers_;
  DomainCheck check_;  // may be empty
};

}  // namespace rezaz
