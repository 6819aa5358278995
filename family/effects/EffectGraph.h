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
    void Reset();                 // the next Prepare builds anew
    bool Deinterlaces() const;    // with pictures of the frames before

    // Appends all that comes out for this frame, which may be nothing.
    HRESULT Run(const AVFrame& input, std::vector<FilterFramePtr>* outputs) { return RunFrom(0, input, outputs); }

private:
    // A deinterlacer gives a picture only when it has the next one, and each frame must go out with its own. So it gets
    // each picture twice, as a part of its own, and what comes out the first time is dropped: it belongs to the picture
    // before, and has been sent.
    struct Part {
        bool deinterlaces = false;
        AVFilterGraph* graph = nullptr;
        AVFilterContext *source = nullptr, *sink = nullptr;
    };

    HRESULT Build();
    HRESULT BuildPart(std::vector<FilterStep> steps, const std::string& input, bool isLast);
    HRESULT RunFrom(size_t part, const AVFrame& input, std::vector<FilterFramePtr>* outputs);

    Recipe recipe_{};
    HRESULT built_ = E_INVALIDARG;
    std::vector<Part> parts_;
};

}    // namespace nolvaret
