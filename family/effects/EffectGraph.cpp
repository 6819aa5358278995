/*
 * Runs pictures or sound through a client's filter chain, using libavfilter functions looked up at
 * run time. Prepare compares the recipe with the last one and, if it differs, has Build adapt the
 * parsed steps and cut them into parts, each a graph with its own source and sink. RunFrom then
 * sends a frame through the first part and passes what comes out to the next. Run may follow only
 * a Prepare that succeeded, as it relies on the parts being there.
 */
#include "family/effects/EffectGraph.h"

#include <algorithm>
#include <functional>
#include <new>
#include <utility>

#include "foundation/TextTools.h"
#include "platform/system/SharedLibrary.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

namespace nolvaret {
namespace {

struct FilterLibrary {
    // Loaded by the major version of the headers used here, since structs such as AVFilterGraph
    // are accessed directly.
    SharedLibrary library{"libavfilter", LIBAVFILTER_VERSION_MAJOR};
    LIBRARY_FUNCTION(library, avfilter_get_by_name);
    LIBRARY_FUNCTION(library, avfilter_graph_alloc);
    LIBRARY_FUNCTION(library, avfilter_graph_create_filter);
    LIBRARY_FUNCTION(library, avfilter_link);
    LIBRARY_FUNCTION(library, avfilter_graph_config);
    LIBRARY_FUNCTION(library, avfilter_graph_free);
    LIBRARY_FUNCTION(library, av_buffersrc_write_frame);
    LIBRARY_FUNCTION(library, av_buffersink_get_frame);
    LIBRARY_FUNCTION(library, av_buffersink_get_w);
    LIBRARY_FUNCTION(library, av_buffersink_get_h);
    LIBRARY_FUNCTION(library, av_buffersink_get_format);
    LIBRARY_FUNCTION(library, av_buffersink_get_time_base);
    LIBRARY_FUNCTION(library, av_buffersink_get_frame_rate);
    LIBRARY_FUNCTION(library, av_buffersink_get_sample_aspect_ratio);
};

// The first call loads the library, and C++ makes other threads wait until that is done. Build
// checks IsComplete before any of the functions is called.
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
    // On failure nothing is freed here: the filter belongs to the graph, which Reset frees.
    return !last || Library().avfilter_link(last, 0, filter, 0) >= 0 ? filter : nullptr;
}

// A filter such as "hflip" isn't here, because it moves samples only within their row.
bool MovesRows(const FilterStep& step) {
    return step.name == "vflip" || step.name == "crop" || step.name == "pad" || step.name == "scale";
}

bool IsDeinterlacer(const FilterStep& step) { return step.name == "yadif" || step.name == "bwdif"; }

// For a picture of the second field "bwdif" trusts the one that follows, which isn't there yet: both fields would be
// seen in it. "yadif" also looks back.
void AvoidLookingAhead(FilterStep* step) {
    std::string& arguments = step->arguments;
    // The mode may be named or simply come first: "1:0" gives "1:0", "parity=tff" gives none. Only
    // the beginning is compared, so what follows the mode does no harm.
    const size_t named = arguments.find("mode=");
    const bool isFirst =
        named == std::string::npos && arguments.substr(0, arguments.find(':')).find('=') == std::string::npos;
    const std::string mode = named != std::string::npos ? arguments.substr(named + 5) : isFirst ? arguments : "";
    if (step->name != "bwdif" || mode.starts_with("0") || mode.starts_with("send_frame")) return;
    step->name = "yadif";
    // Without a mode "bwdif" makes a picture of each field, but "yadif" one of each frame, so the
    // mode has to be written out: "parity=tff" becomes "mode=1:parity=tff".
    if (mode.empty()) arguments = arguments.empty() ? "mode=1" : "mode=1:" + arguments;
}

// It gets each picture twice, and only what it makes of the second time is taken.
void SaveWork(FilterStep* deinterlacer) {
    std::string& arguments = deinterlacer->arguments;
    // Here n counts arriving pictures from 0: 0 and 1 are the same picture, 2 and 3 the next, so
    // mod(n,2) switches the filter on for the second of each pair. The comma is escaped for
    // FFmpeg's option parser. An "enable" of the client's stays as it is.
    if (arguments.find("enable") == std::string::npos)
        arguments += arguments.empty() ? "enable=mod(n\\,2)" : ":enable=mod(n\\,2)";
}

// What leaves one part, as the next one's input.
std::string DescribeOutput(const AVFilterContext* sink) {
    // These values are settled only once the sink's graph is configured, so the parts must be
    // built in order.
    const AVRational time = Library().av_buffersink_get_time_base(sink),
                     rate = Library().av_buffersink_get_frame_rate(sink),
                     aspect = Library().av_buffersink_get_sample_aspect_ratio(sink);
    return FormatText("video_size=%dx%d:pix_fmt=%d:time_base=%d/%d:frame_rate=%d/%d:pixel_aspect=%d/%d",
                      Library().av_buffersink_get_w(sink), Library().av_buffersink_get_h(sink),
                      Library().av_buffersink_get_format(sink), time.num, time.den, rate.num, rate.den, aspect.num,
                      std::max(aspect.den, 1));
}

// Left to themselves these take the two fields for one picture.
void TellOfFields(std::vector<FilterStep>* steps) {
    bool isWhole = false;
    for (auto step = steps->begin(); step != steps->end(); ++step) {
        // Behind a deinterlacer there are no separate fields left, so a later "transpose" needs no
        // help.
        isWhole |= IsDeinterlacer(*step);
        if (step->name == "scale" && step->arguments.find("interl") == step->arguments.npos)
            step->arguments += step->arguments.empty() ? "interl=-1" : ":interl=-1";
        // Turning makes columns of rows and would mix the fields for good. Only the first
        // "transpose" gets a deinterlacer before it: "transpose,transpose" becomes
        // "yadif,transpose,transpose".
        if (step->name != "transpose" || std::exchange(isWhole, true)) continue;
        // Inserting invalidates the iterator. The new one points at "yadif", and one further is
        // the same "transpose" again, which the loop then leaves behind.
        step = steps->insert(step, {"yadif", "deint=interlaced"}) + 1;
    }
}

// What is to become another matrix has this one now.
void TellOfColours(std::vector<FilterStep>* steps, const std::string& matrix) {
    // A step that gets the addition already has arguments, so the leading colon fits. An input
    // matrix named by the client stands.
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
    // Comes before the recipe is stored, because it clears that too. It also frees the parts that
    // a failed build left behind.
    Reset();
    recipe_ = recipe;
    built_ = Build();
    return built_;
}

void EffectGraph::Reset() {
    for (Part& part : parts_)
        if (part.graph) Library().avfilter_graph_free(&part.graph);
    parts_.clear();
    recipe_ = {};
    built_ = E_INVALIDARG;
}

bool EffectGraph::Deinterlaces() const { return std::ranges::any_of(parts_, &Part::deinterlaces); }

HRESULT EffectGraph::Build() {
    std::vector<FilterStep> steps = ParseFilterChain(recipe_.chain, recipe_.medium);
    if (steps.empty()) return E_INVALIDARG;
    if (!Library().library.IsComplete()) return REGDB_E_CLASSNOTREG;
    // Goes first, so that no deinterlacer is added for a "transpose" that is dropped anyway. If no
    // step is left, the loop below still builds one part, which only converts to the output
    // format.
    if (recipe_.onlyMovesRows) std::erase_if(steps, std::not_fn(MovesRows));
    if (recipe_.isInterlaced) TellOfFields(&steps);
    TellOfColours(&steps, recipe_.matrix);

    auto first = steps.begin();
    do {
        const auto deinterlacer = std::find_if(first, steps.end(), IsDeinterlacer);
        // A deinterlacer at the front is cut off alone, otherwise the part reaches up to the next
        // one: "crop,yadif,scale" gives three parts, "crop,scale" one.
        const auto end = first == deinterlacer && first != steps.end() ? first + 1 : deinterlacer;
        const std::string input = parts_.empty() ? recipe_.input : DescribeOutput(parts_.back().sink);
        if (HRESULT hr = BuildPart({first, end}, input, end == steps.end()); FAILED(hr)) return hr;
        first = end;
    } while (first != steps.end());
    return S_OK;
}

// Linked one by one, and not by FFmpeg's parser, so that nothing runs but what ParseFilterChain has seen.
HRESULT EffectGraph::BuildPart(std::vector<FilterStep> steps, const std::string& input, bool isLast) {
    // The part is in the list before anything can fail, so Reset finds its graph in any case.
    Part& part = parts_.emplace_back();
    part.deinterlaces = !steps.empty() && IsDeinterlacer(steps.front());
    if (part.deinterlaces) {
        AvoidLookingAhead(&steps.front());
        SaveWork(&steps.front());
    }
    const bool isSound = recipe_.medium == FilterMedium::Sound;
    const std::string prefix = isSound ? "a" : "";
    steps.insert(steps.begin(), {prefix + "buffer", input});
    // The parts before the last may hand on whatever format their filters settle on, as the next
    // source is described from it.
    if (isLast) steps.push_back({prefix + "format", recipe_.output});
    steps.push_back({prefix + "buffersink", isSound ? "all_channel_counts=1" : ""});    // also without a named layout

    part.graph = Library().avfilter_graph_alloc();
    if (!part.graph) return E_OUTOFMEMORY;
    part.graph->nb_threads = 1;    // with a thread for each core, building takes longer than a frame lasts
    for (const FilterStep& step : steps) {
        // The sink serves as the end of the chain so far: each new filter is linked to it and
        // takes its place, until "buffersink" is the last.
        part.sink = AppendFilter(part.graph, part.sink, step);
        if (!part.sink) return E_INVALIDARG;
        if (!part.source) part.source = part.sink;
    }
    return Library().avfilter_graph_config(part.graph, nullptr) < 0 ? E_INVALIDARG : S_OK;
}

HRESULT EffectGraph::RunFrom(size_t index, const AVFrame& input, std::vector<FilterFramePtr>* outputs) {
    const Part& part = parts_[index];
    std::vector<FilterFramePtr> made;
    for (int times = part.deinterlaces ? 2 : 1; times > 0; --times) {
        // Drops what the first of the two passes gave.
        made.clear();
        // This call takes its own reference and leaves the input as it is, so the same frame can
        // be sent a second time.
        if (Library().av_buffersrc_write_frame(part.source, &input) < 0) return E_FAIL;
        int result = 0;
        for (;;) {
            FilterFramePtr output = NewFilterFrame();
            result = Library().av_buffersink_get_frame(part.sink, output.get());
            if (result < 0) break;
            made.push_back(std::move(output));
        }
        // EAGAIN is the normal end: the sink is empty until more input comes. Anything else, the
        // end of the stream included, counts as failure.
        if (result != AVERROR(EAGAIN)) return E_FAIL;
    }
    // One input can give several pictures, such as one for each field. Each goes through all the
    // later parts before the next, which keeps their order. After a failure, outputs may already
    // hold some of them.
    for (FilterFramePtr& output : made) {
        if (index + 1 == parts_.size())
            outputs->push_back(std::move(output));
        else if (HRESULT hr = RunFrom(index + 1, *output, outputs); FAILED(hr))
            return hr;
    }
    return S_OK;
}

}    // namespace nolvaret
