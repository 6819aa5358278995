// Runs a test as each kind of processor that this one can stand in for.
#pragma once
#include <hwy/targets.h>

namespace nolvaret {

template <class Test>    // test(name of the processor's instructions)
void ForEachProcessor(Test test) {
    for (int64_t target : hwy::SupportedAndGeneratedTargets()) {
        hwy::SetSupportedTargetsForTest(target);
        hwy::GetChosenTarget().Update(hwy::SupportedTargets());
        test(hwy::TargetName(target));
    }
    hwy::SetSupportedTargetsForTest(0);
    hwy::GetChosenTarget().Update(hwy::SupportedTargets());
}

}    // namespace nolvaret
