#include "output/CActiveAVConverter.h"

namespace nolvaret {

class CActiveAVConverter::State {
public:
    explicit State(ConverterOwner& owner) : owner(owner) {}
    ConverterOwner& owner;
};

CActiveAVConverter::CActiveAVConverter(ConverterOwner& owner, Player) : state_(std::make_shared<State>(owner)) {}

CActiveAVConverter::~CActiveAVConverter() = default;

void CActiveAVConverter::InitConverter() {}

// Every frame leaves in the format in which it comes.
HRESULT CActiveAVConverter::ConvertAndOutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) {
    return state_->owner.OutputFrame(channel, sender, frame);
}

bool CActiveAVConverter::Flush(uint32_t) { return false; }

bool CActiveAVConverter::ActiveFrcStart() { return false; }

bool CActiveAVConverter::StopOutputThread() { return false; }

bool CActiveAVConverter::IsRunning() { return false; }

void CActiveAVConverter::Wake() {}

}    // namespace nolvaret
