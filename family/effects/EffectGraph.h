// A chain of filters in libavfilter, for one format of input.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string>
#include <vector>

#include "family/decoder/FFmpeg.h"
#include "family/effects/FilterChain.h"

struct AVFilterContext;
struct AVFilterGraph;

namespace nolvaret {

using FilterFramePtr = std::unique_ptr<AVFrame, FreeWith<av_frame_free>>;
FilterFramePtr NewFilterFrame();    // throws std::bad_alloc

// For one thread, on which the filters run too.
class EffectGraph {
public:
    struct Recipe {
        FilterMedium medium;
        std::string chain;            // the client's text
        std::string input, output;    // as arguments of FFmpeg's source filter, and of its format filter
        bool isInterlaced = false;
        bool onlyMovesRows = false;    // leaves out all filters but those that give a row another place
        std::string matrix{};          // of the picture's samples, as FFmpeg's filters name it

        bool operator==(const Recipe&) const = default;
    };

    static void LoadLibrary();    // takes a while, once in each process

    EffectGraph() = default;
    ~EffectGraph() { Reset(); }
    EffectGraph(const EffectGraph&) = delete;
    EffectGraph& operator=(const EffectGraph&) = delete;

    // S_OK: built just now. S_FALSE: it stands from the call before. A recipe that failed isn't tried again until
    // another came between. E_INVALIDARG: the chain is refused or doesn't build. REGDB_E_CLASSNOTREG: no libavfilter.
    HRESULT Prepare(const Recipe& recipe);
    void Reset();    // the next Prepare builds anew

    // Appends all that comes out for this frame, which may be nothing.
    HRESULT Run(const AVFrame& input, std::vector<FilterFramePtr>* outputs);

private:
    HRESULT Build();

    Recipe recipe_{};
    HRESULT built_ = E_INVALIDARG;
    AVFilterGraph* graph_ = nullptr;
    AVFilterContext *source_ = nullptr, *sink_ = nullptr;
};

}    // namespace nolvaret
