/*
 * Runs a frame's picture through a graph of FFmpeg filters and puts what comes out into new
 * frames. Filter prepares the graph and, where that is new, finds out how the chain treats fields
 * and colours; RunGraph converts the picture to a working format, feeds it in and copies the
 * outputs to pictures_. Filter then combines those with the frame it was given, so a frame that is
 * offered again gets the stored pictures. Graph, count and pictures carry over from call to call,
 * so a stream has to see its frames in order.
 */
#include "family/effects/PictureStream.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <numeric>

#include "family/FrameMarks.h"
#include "family/effects/TenBitPlanes.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/TextTools.h"
#include "video/Convert.h"
#include "video/FrameHalves.h"
#include "video/Geometry.h"
#include "video/ImageView.h"
#include "video/PixelPaths.h"
#include "video/ReplacePicture.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

namespace nolvaret {
namespace {

constexpr size_t kMostResults = 2;

eZFCC WorkingFormat(eZFCC format) {
    if (HasTenBits(format)) return eZFCC_v210;
    return format == eZFCC_HDYC || format == eZFCC_ARGB32 ? format : eZFCC_UYVY;
}
// Gives the same answer for a source's format and for the WorkingFormat made from it, so a recipe
// written from the source fits the converted picture.
AVPixelFormat PixelFormatOf(eZFCC format) {
    if (HasTenBits(format)) return AV_PIX_FMT_YUV422P10;
    return format == eZFCC_ARGB32 ? AV_PIX_FMT_BGRA : AV_PIX_FMT_UYVY422;
}
AVRational PixelAspectOf(const Z_VID_PROPS& format) { return av_d2q(GetPixelAspect(&format), INT16_MAX); }

EffectGraph::Recipe RecipeFor(const std::string& chain, const Z_VID_PROPS& format, const YuvMatrix& matrix) {
    const char* pixels = av_get_pix_fmt_name(PixelFormatOf(format.fccType));
    // A rate of 30000/1001 keeps its exact fraction within this limit, and a missing rate counts
    // as 25. The time base is the inverse of the rate, so one picture is one tick: 1/25 of a
    // second at 25.
    const AVRational rate = av_d2q(format.dblRate > 0 ? format.dblRate : 25, 120'000), aspect = PixelAspectOf(format);
    return {
        FilterMedium::Picture,
        chain,
        FormatText("video_size=%dx%d:pix_fmt=%s:time_base=%d/%d:frame_rate=%d/%d:pixel_aspect=%d/%d", format.nWidth,
                   std::abs(format.nHeight), pixels, rate.den, rate.num, rate.num, rate.den, aspect.num, aspect.den),
        pixels,
        GetFieldOrder(&format) != 0,
        false,
        matrix == kMatrix709 ? "bt709" : "bt601"};
}

// Whether what was an even row becomes an odd one, as in a picture that is turned upside down or cut at an odd row. A
// picture of stripes shows it.
bool SwapsRows(const std::string& chain, Z_VID_PROPS format, const YuvMatrix& matrix) {
    // The stripes are written as bytes into a single plane, so ten bits are tried as UYVY.
    if (HasTenBits(format.fccType)) format.fccType = eZFCC_UYVY;
    EffectGraph::Recipe recipe = RecipeFor(chain, format, matrix);
    recipe.onlyMovesRows = true;
    // A graph of its own, so that the stripes don't get into the memory of the stream's filters. A
    // chain that can't be tried counts as one that keeps the rows.
    EffectGraph graph;
    if (FAILED(graph.Prepare(recipe))) return false;
    const FilterFramePtr stripes = NewFilterFrame();
    stripes->format = PixelFormatOf(format.fccType);
    stripes->width = format.nWidth;
    stripes->height = std::abs(format.nHeight);
    if (av_frame_get_buffer(stripes.get(), 0) < 0) throw std::bad_alloc();
    for (int y = 0; y < stripes->height; ++y)
        std::memset(stripes->data[0] + ptrdiff_t{stripes->linesize[0]} * y, y % 2 ? 16 : 235, stripes->linesize[0]);
    MarkFields(*stripes, true, true);

    std::vector<FilterFramePtr> outputs;
    if (FAILED(graph.Run(*stripes, &outputs)) || outputs.empty()) return false;
    const AVFrame& moved = *outputs[0];
    int64_t balance = 0;    // of even rows against odd ones
    // Leaves out the last row of an odd height, so that even and odd rows are equal in number.
    // Four rows turned upside down add 16 - 235 + 16 - 235 = -438 for each byte of a row: the
    // bright rows now have odd numbers.
    for (int y = 0; y < moved.height / 2 * 2; ++y) {
        const uint8_t* row = moved.data[0] + ptrdiff_t{moved.linesize[0]} * y;
        const int64_t sum = std::accumulate(row, row + 2 * moved.width, int64_t{0});
        balance += y % 2 ? -sum : sum;
    }
    return balance < 0;
}

// What the chain itself makes of the samples.
YuvMatrix MatrixAfter(const std::string& chain, YuvMatrix matrix) {
    constexpr std::string_view kOption = "out_color_matrix=";
    // The last step that names an output matrix decides. A step without the option, or with
    // "auto", leaves the matrix as it was; "scale=640:360:out_color_matrix=bt709" gives
    // kMatrix709.
    for (const FilterStep& step : ParseFilterChain(chain, FilterMedium::Picture)) {
        const size_t at = step.arguments.find(kOption);
        const std::string wanted = at == std::string::npos ? "auto" : step.arguments.substr(at + kOption.size());
        if (wanted.starts_with("bt709"))
            matrix = kMatrix709;
        else if (wanted.starts_with("bt2020"))
            matrix = kMatrix2020;
        else if (!wanted.starts_with("auto"))
            matrix = kMatrix601;
    }
    return matrix;
}

// The frame's own pixels, read-only: a filter that writes takes a copy, and one that keeps them holds the frame.
FilterFramePtr LendPicture(IZFFrame_I* frame, const FrameContent& content) {
    const Z_VID_PROPS& format = content.props.vidProps;
    const ImageView view = MakeImageView(format, content.video);
    if (view.format == eZFCC_v210) return MakeTenBitPlanes(view);
    FilterFramePtr picture = NewFilterFrame();
    auto release = [](void* held, uint8_t*) { static_cast<IZFFrame_I*>(held)->Release(); };
    picture->buf[0] = av_buffer_create(content.video, content.videoBytes, release, frame, AV_BUFFER_FLAG_READONLY);
    if (!picture->buf[0]) throw std::bad_alloc();
    // Matches the Release that runs when the last reference to the buffer goes. It comes after the
    // check, since without a buffer nothing would give it back.
    frame->AddRef();
    picture->data[0] = view.planes[0].data;
    picture->linesize[0] = static_cast<int>(view.planes[0].pitch);
    picture->format = PixelFormatOf(format.fccType);
    picture->width = view.width;
    picture->height = view.height;
    return picture;
}

Z_VID_PROPS Describe(const AVFrame& picture, const Z_VID_PROPS& input, int picturesPerInput, bool swapsFields) {
    Z_VID_PROPS format = input;
    const bool isRgb = format.fccType == eZFCC_ARGB32;
    // The YUV formats used here store pixels in pairs, so an odd width loses its last column: 641
    // becomes 640.
    format.nWidth = isRgb ? picture.width : picture.width & ~1;
    format.nHeight = isRgb ? -picture.height : picture.height;
    format.nRowBytes = GetFourCCRowBytes(format.fccType, format.nWidth);
    format.dblRate *= picturesPerInput;
    // A picture marked as top field first becomes eZI_Field2First when the chain has swapped even
    // and odd rows.
    format.eInterlace = !IsInterlaced(picture)                    ? eZI_Progressive
                        : IsTopFieldFirst(picture) != swapsFields ? eZI_Field1First
                                                                  : eZI_Field2First;
    const double pixel = picture.sample_aspect_ratio.num > 0 ? av_q2d(picture.sample_aspect_ratio) : 1;
    // The display aspect is that of a pixel times that of the size: 720x576 with pixels of 16:15
    // gives 4:3. An unknown pixel aspect counts as square.
    const AVRational aspect = av_d2q(pixel * picture.width / picture.height, 1000);
    format.nAspectX = static_cast<int16_t>(aspect.num);
    format.nAspectY = static_cast<int16_t>(aspect.den);
    format.eVideoFormat = eZVF_Custom;
    format.eVideoFormat = DetectVideoFormat(&format, true);
    return format;
}

// The samples have this matrix. Which one those of the copy have depends on its size.
HRESULT CopyPicture(const AVFrame& picture, const YuvMatrix& matrix, const Z_VID_PROPS& format,
                    ComPtr<IZFFrame_I>* frame) {
    Z_AV_PROPS props{};
    props.vidProps = format;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = MakePictureFrame({}, props, frame, &pixels); FAILED(hr)) return hr;
    const ImageView copy = MakeImageView(format, pixels);
    if (format.fccType == eZFCC_v210)
        PackTenBitPlanes(picture, copy);
    else
        av_image_copy_plane(pixels, format.nRowBytes, picture.data[0], picture.linesize[0], format.nRowBytes,
                            picture.height);
    // RGB has no matrix to change. Other samples still follow the matrix that the chain left, and
    // are converted in place to the one of the copy's view.
    return format.fccType == eZFCC_ARGB32 ? S_OK : ChangeImageMatrix(copy, matrix, copy.matrix);
}

}    // namespace

HRESULT PictureStream::Filter(const std::string& chain, IZFFrame_I* frame, Frames* results) {
    FrameContent input;
    if (HRESULT hr = input.Read(frame); FAILED(hr)) return hr;
    const ImageView view = MakeImageView(input.props.vidProps, input.video);
    if (!view) return S_FALSE;
    // NoteFrame stands first so that it notes the frame even when nothing is stored. After a
    // failed run pictures_ is empty, so the same frame is then filtered again instead of giving
    // nothing.
    const bool isOfferedAgain = NoteFrame(frame, input.time) && !pictures_.empty();
    // The pictures that the chain remembers belong to the stretch before.
    if (graph_.Deinterlaces() && StartsStretch(input.time.eFFlags) && !isOfferedAgain) graph_.Reset();

    const EffectGraph::Recipe recipe = RecipeFor(chain, input.props.vidProps, view.matrix);
    const HRESULT prepared = graph_.Prepare(recipe);
    if (FAILED(prepared)) return prepared;
    // S_OK is taken as a new graph, any other success as the one from before, for which
    // swapsFields_ and matrix_ still hold. The trial with stripes costs a graph of its own, so it
    // is made only here.
    if (prepared == S_OK) {
        swapsFields_ = recipe.isInterlaced && SwapsRows(chain, input.props.vidProps, view.matrix);
        matrix_ = MatrixAfter(chain, view.matrix);
    }
    // A new graph has to see even a frame that is offered again, or a change of the chain wouldn't
    // show until the next one.
    if (prepared == S_OK || !isOfferedAgain)
        if (HRESULT hr = RunGraph(frame, input); FAILED(hr)) return hr;

    for (const ComPtr<IZFFrame_I>& picture : pictures_)
        if (HRESULT hr = ReplacePicture(frame, picture.Get(), &results->emplace_back()); FAILED(hr)) return hr;
    if (results->size() < 2) return S_OK;
    // Both results are built on the same frame, so its captions and cues would otherwise come
    // twice, and so would its sound.
    RemoveCaptionsAndCues((*results)[1].Get());
    return ShareSound(input, (*results)[0].Get(), (*results)[1].Get());
}

HRESULT PictureStream::RunGraph(IZFFrame_I* frame, const FrameContent& content) {
    // Emptied before anything can fail and filled only when all copies have succeeded, so Filter
    // never takes an earlier frame's pictures for this one's.
    pictures_.clear();
    ComPtr<IZFFrame_I> working;
    FrameContent input;
    if (HRESULT hr = CloneFrame(frame, working.Put(), eZFC_VideoRef, WorkingFormat(content.props.vidProps.fccType));
        FAILED(hr))
        return hr;
    if (HRESULT hr = input.Read(working.Get()); FAILED(hr)) return hr;
    const FilterFramePtr picture = LendPicture(working.Get(), input);
    const int fieldOrder = GetFieldOrder(&input.props.vidProps);
    picture->sample_aspect_ratio = PixelAspectOf(input.props.vidProps);
    MarkFields(*picture, fieldOrder != 0, fieldOrder >= 0);

    std::vector<FilterFramePtr> outputs;
    picture->pts = count_++;
    if (HRESULT hr = graph_.Run(*picture, &outputs); FAILED(hr)) return hr;
    // Cut before the pictures are described, since their number sets the rate: two for one turn 25
    // into 50.
    outputs.resize(std::min(outputs.size(), kMostResults));

    Frames pictures(outputs.size());
    for (size_t i = 0; i < outputs.size(); ++i) {
        const Z_VID_PROPS format =
            Describe(*outputs[i], input.props.vidProps, static_cast<int>(outputs.size()), swapsFields_);
        if (HRESULT hr = CopyPicture(*outputs[i], matrix_, format, &pictures[i]); FAILED(hr)) return hr;
    }
    pictures_ = std::move(pictures);
    return S_OK;
}

}    // namespace nolvaret
