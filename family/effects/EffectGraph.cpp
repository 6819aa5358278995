#include "family/effects/EffectGraph.h"

#include <algorithm>
#include <functional>
#include <new>
#include <utility>

#include "platform/system/SharedLibrary.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

namespace nolvaret {
namespace {

struct FilterLibrary {
    SharedLibrary library{"libavfilter", LIBAVFILTER_VERSION_MAJOR};
    LIBRARY_FUNCTION(library, avfilter_get_by_name);
    LIBRARY_FUNCTION(library, avfilter_graph_alloc);
    LIBRARY_FUNCTION(library, avfilter_graph_create_filter);
    LIBRARY_FUNCTION(library, avfilter_link);
    LIBRARY_FUNCTION(library, avfilter_graph_config);
    LIBRARY_FUNCTION(library, avfilter_graph_free);
    LIBRARY_FUNCTION(library, av_buffersrc_write_frame);
    LIBRARY_FUNCTION(library, av_buffersink_get_frame);
};

const FilterLibrary& Library() {
    static const FilterLibrary library;
    return library;
}

// Null when it doesn't work.
AVFilterContext* AppendFilter(AVFilterGraph* graph, AVFilterContext* last, const FilterStep& step) {
    const AVFilter* kind = Library().avfilter_get_by_name(step.name.c_str());
    const char* arguments = step.arguments.empty() ? nullptr : step.arguments.c_str();
    AVFilterContext* filter = nullptr;
    if (!kind || Library().avfilter_graph_create_filter(&filter, kind, kind->name, arguments, nullptr, graph) < 0)
        return nullptr;
    return !last || Library().avfilter_link(last, 0, filter, 0) >= 0 ? filter : nullptr;
}

bool MovesRows(const FilterStep& step) {
    return step.name == "vflip" || step.name == "crop" || step.name == "pad" || step.name == "scale";
}

bool IsDeinterlacer(const FilterStep& step) { return step.name == "yadif" || step.name == "bwdif"; }

// One that is alone gets each picture twice, and only what it makes of the second time is taken: see PictureStream.
void SaveWork(std::vector<FilterStep>* steps) {
    if (std::ranges::count_if(*steps, IsDeinterlacer) != 1) return;
    FilterStep& step = *std::ranges::find_if(*steps, IsDeinterlacer);
    if (step.arguments.find("enable") == std::string::npos)
        step.arguments += step.arguments.empty() ? "enable=mod(n\\,2)" : ":enable=mod(n\\,2)";
}

// Left to themselves these take the two fields for one picture.
void TellOfFields(std::vector<FilterStep>* steps) {
    bool isWhole = false;
    for (auto step = steps->begin(); step != steps->end(); ++step) {
        isWhole |= IsDeinterlacer(*step);
        if (step->name == "scale" && step->arguments.find("interl") == step->arguments.npos)
            step->arguments += step->arguments.empty() ? "interl=-1" : ":interl=-1";
        if (step->name != "transpose" || std::exchange(isWhole, true)) continue;
        step = steps->insert(step, {"yadif", "deint=interlaced"}) + 1;
    }
}

// What is to become another matrix has this one now.
void TellOfColours(std::vector<FilterStep>* steps, const std::string& matrix) {
    for (FilterStep& step : *steps)
        if (step.arguments.find("out_color_matrix") != std::string::npos &&
            step.arguments.find("in_color_matrix") == std::string::npos)
            step.arguments += ":in_color_matrix=" + matrix;
}

}    // namespace

FilterFramePtr NewFilterFrame() {
    FilterFramePtr frame(av_frame_alloc());
    if (!frame) throw std::bad_alloc();
    return frame;
}

void EffectGraph::LoadLibrary() { Library(); }

HRESULT EffectGraph::Prepare(const Recipe& recipe) {
    if (recipe == recipe_) return FAILED(built_) ? built_ : S_FALSE;
    Reset();
    recipe_ = recipe;
    built_ = Build();
    return built_;
}

void EffectGraph::Reset() {
    if (graph_) Library().avfilter_graph_free(&graph_);
    source_ = sink_ = nullptr;
    recipe_ = {};
    built_ = E_INVALIDARG;
}

// Linked one by one, and not by FFmpeg's parser, so that nothing runs but what ParseFilterChain has seen.
HRESULT EffectGraph::Build() {
    std::vector<FilterStep> steps = ParseFilterChain(recipe_.chain, recipe_.medium);
    if (steps.empty()) return E_INVALIDARG;
    if (!Library().library.IsComplete()) return REGDB_E_CLASSNOTREG;
    if (recipe_.onlyMovesRows) std::erase_if(steps, std::not_fn(MovesRows));
    if (recipe_.isInterlaced) TellOfFields(&steps);
    TellOfColours(&steps, recipe_.matrix);
    SaveWork(&steps);
    const bool isSound = recipe_.medium == FilterMedium::Sound;
    const std::string prefix = isSound ? "a" : "";
    steps.insert(steps.begin(), {prefix + "buffer", recipe_.input});
    steps.push_back({prefix + "format", recipe_.output});
    steps.push_back({prefix + "buffersink", isSound ? "all_channel_counts=1" : ""});    // also without a named layout

    graph_ = Library().avfilter_graph_alloc();
    if (!graph_) return E_OUTOFMEMORY;
    graph_->nb_threads = 1;    // with a thread for each core, building takes longer than a frame lasts
    for (const FilterStep& step : steps) {
        sink_ = AppendFilter(graph_, sink_, step);
        if (!sink_) return E_INVALIDARG;
        if (!source_) source_ = sink_;
    }
    return Library().avfilter_graph_config(graph_, nullptr) < 0 ? E_INVALIDARG : S_OK;
}

HRESULT EffectGraph::Run(const AVFrame& input, std::vector<FilterFramePtr>* outputs) {
    if (Library().av_buffersrc_write_frame(source_, &input) < 0) return E_FAIL;
    for (;;) {
        FilterFramePtr output = NewFilterFrame();
        const int result = Library().av_buffersink_get_frame(sink_, output.get());
        if (result < 0) return result == AVERROR(EAGAIN) ? S_OK : E_FAIL;
        outputs->push_back(std::move(output));
    }
}

}    // namespace nolvaret
