#include "framework/UsageRecords.h"

#include <nolvaret/BStr.h>

#include <algorithm>

#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "framework/ProcessProps.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

constexpr size_t kMaxAction = 1022, kMaxDetailed = 1023;

std::string MakePrefix(std::string_view base) {
    std::string module = GetModulePath();
    std::string_view name = GetFileNamePart(module);
    return std::string(base).append(StartsWithNoCase(name, "ZPlaylist") ? ".playlist"
                                    : StartsWithNoCase(name, "ZMixer")  ? ".mixer"
                                                                        : "");
}

std::string MakeAction(std::string_view action, std::string_view detail) {
    std::string text(action.substr(0, kMaxAction));
    if (detail.empty()) return text;
    text += '_';
    if (detail.front() == '.') detail.remove_prefix(1);
    for (char c : detail)
        if (c != '_' && c != ' ') text += c;
    text.resize(std::min(text.size(), kMaxDetailed));
    return text;
}

}    // namespace

const std::string& GetCounterPrefix(std::string_view base) {
    static const std::string& prefix = *new std::string(MakePrefix(base));    // objects may outlive the exit
    return prefix;
}

HRESULT ReportAnalyticsEvent(std::string_view action, std::string_view detail, std::string_view category) {
    return ComCall([&] {
        auto data = QueryFor<IZFSideData>(GetZFFactory());
        if (!data) return E_NOINTERFACE;
        std::string record = "action='" + MakeAction(action, detail) + "' ";
        if (!category.empty()) record.append("category='").append(category).append("' ");
        return data->ZFStrSet(u"__BC_ANALYTICS_EVENT__", BStr(record));
    });
}

}    // namespace nolvaret
