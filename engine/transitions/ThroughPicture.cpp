/*
 * Reads the pictures that transitions fade through on the work pool, and shares each reading among
 * those who ask for the same text. A table of weak references leads from the text to its latest
 * reading, while the callers' own pointers keep it alive. ThroughPicture::Read starts a reading or
 * joins one that still runs; Find only looks, or makes a colour on the spot. ThroughPictures holds
 * the two pictures of an open item. The file itself is read with none of the locks held.
 */
#include "transitions/ThroughPicture.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <map>
#include <utility>

#include "formats/FrameProps.h"
#include "foundation/ColorText.h"
#include "foundation/FrameRuntime.h"
#include "platform/system/ComCall.h"
#include "platform/system/WorkPool.h"
#include "transitions/TransitionType.h"

namespace nolvaret {
namespace {

// The table alone keeps no picture alive. Its lock may be held while a picture's own lock is
// taken, so the opposite order must not occur.
struct Table {
    Lock lock;
    std::map<std::string, std::weak_ptr<ThroughPicture>> files GUARDED_BY(lock);
};

Table& TheTable() {
    static Table& table = *new Table;    // threads may still ask while the process ends
    return table;
}

// A text that can't be parsed gives back the fallback, so two different fallbacks give two
// different results. A real colour gives the same one twice.
bool IsColour(std::string_view text) { return ParseColorText(text, 0) == ParseColorText(text, ~uint32_t(0)); }

// Null: the text names no colour and no picture.
ComPtr<IZFFrame_I> MakePicture(const std::string& text) {
    ComPtr<IZFFrame> made;
    if (IZFHelper_I* helper = GetRuntimeHelper()) helper->FrameCreateFromText_I(BStr(text), made.Put(), u"");
    ComPtr<IZFFrame_I> picture = made.As<IZFFrame_I>();
    if (!picture) return nullptr;
    Z_AV_PROPS props = FrameAVPropsGet(picture.Get());
    props.vidProps.eScaleType = eZST_IgnoreAR;
    picture->FrameAVPropsSet(&props);
    return picture;
}

}    // namespace

std::shared_ptr<ThroughPicture> ThroughPicture::Read(std::string_view type) {
    const std::string text(ThroughPictureText(type).value_or(""));
    // A colour needs no reading ahead, since Find makes it when it is wanted.
    if (text.empty() || IsColour(text)) return nullptr;
    const auto picture = std::make_shared<ThroughPicture>();
    {
        Table& table = TheTable();
        Hold hold(table.lock);
        std::erase_if(table.files, [](const auto& file) { return file.second.expired(); });
        // For a new text this adds an empty entry, whose lock() gives null.
        std::weak_ptr<ThroughPicture>& last = table.files[text];
        const std::shared_ptr<ThroughPicture> before = last.lock();
        if (before && !before->IsRead()) return before;    // one thread for each file, which its disk may keep for good
        // An earlier reading that is done isn't reused, since the file may have changed. Its frame
        // serves until the new one arrives.
        if (before) {
            Hold filling(picture->lock_);
            picture->frame_ = before->Frame();
        }
        last = picture;
    }
    // The work holds the picture too, so it can finish even if every caller has let go by then.
    QueueWork([picture, text] {
        ComPtr<IZFFrame_I> frame;
        ComCall([&] {
            frame = MakePicture(text);
            return S_OK;
        });
        // Also called with a null frame: that marks the reading as done, and drops an older frame
        // that the file no longer gives.
        picture->Take(std::move(frame));
    });
    return picture;
}

std::shared_ptr<ThroughPicture> ThroughPicture::Find(std::string_view type) {
    const std::string text(ThroughPictureText(type).value_or(""));
    if (text.empty()) return nullptr;
    if (IsColour(text)) {
        const auto colour = std::make_shared<ThroughPicture>();
        colour->Take(MakePicture(text));
        return colour;
    }
    Table& table = TheTable();
    Hold hold(table.lock);
    const auto found = table.files.find(text);
    return found == table.files.end() ? nullptr : found->second.lock();
}

bool ThroughPicture::IsAwaited() const {
    Hold hold(lock_);
    // After the longest wait this turns false although the reading goes on. With 500 ms, a reading
    // is awaited at 400 ms and no longer at 600.
    return readsSince_ && Clock::now() - *readsSince_ < longestWait.load();
}

bool ThroughPicture::IsRead() const {
    Hold hold(lock_);
    return !readsSince_;
}

ComPtr<IZFFrame_I> ThroughPicture::Frame() const {
    Hold hold(lock_);
    return frame_;
}

void ThroughPicture::Take(ComPtr<IZFFrame_I> frame) {    // the one before goes with the lock free
    Hold hold(lock_);
    std::swap(frame_, frame);
    readsSince_.reset();
}

void ThroughPictures::Read(const XMLParse::XMLNodePtr& item) {
    Hold hold(lock_);
    const bool wereKept = sides_.has_value();
    std::array<Side, 2>& sides = wereKept ? *sides_ : sides_.emplace();
    for (const auto& [side, name] : {std::pair(&sides[0], "transition_in"), std::pair(&sides[1], "transition_out")}) {
        std::string type = GetNodeAttribute(GetNode(item, name), "type", "");
        // A side whose type is unchanged keeps its picture. On the first reading both sides go on,
        // even with an empty type, which gives a null picture.
        if (wereKept && type == side->type) continue;
        side->picture = ThroughPicture::Read(type);
        side->type = std::move(type);
    }
}

void ThroughPictures::Update(const XMLParse::XMLNodePtr& item) {
    {
        Hold hold(lock_);
        // The lock is given up before the call below, because Read takes it itself.
        if (!sides_) return;
    }
    Read(item);
}

void ThroughPictures::Forget() {
    // Declared before the hold, so the pictures are released only after the lock is free.
    std::optional<std::array<Side, 2>> left;
    Hold hold(lock_);
    std::swap(sides_, left);
}

bool ThroughPictures::AreAwaited() const {
    Hold hold(lock_);
    return sides_ &&
           std::ranges::any_of(*sides_, [](const Side& side) { return side.picture && side.picture->IsAwaited(); });
}

}    // namespace nolvaret
