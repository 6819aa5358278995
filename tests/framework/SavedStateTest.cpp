/*
 * Saves a file's node and its formats into one document and loads the input formats from it into a
 * second set of slots. The second set is filled beforehand, which shows that loading also clears
 * what the document doesn't have.
 */
#include <gtest/gtest.h>

#include "formats/VideoFormats.h"
#include "framework/SavedState.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

class SavedState : public testing::Test {
protected:
    SavedState() { tree.ParseText("<z><file in='1' name='clip'><info rate='25'/></file></z>"); }
    PropertyTree tree, other;
    FormatSlots formats, otherFormats;
    XMLParse::XMLNodePtr document = XMLParse::CreateNode("m_config");
};

TEST_F(SavedState, GoesIntoADocumentAndComesBack) {
    Z_VID_PROPS pal = MakeVideoProps(eZVF_PAL), correction{};
    Z_AUD_PROPS audio{2, 48000, 16, 0};
    // All else stays zero, so this override changes just the aspect ratio of the input format.
    correction.nAspectX = 16, correction.nAspectY = 9;
    FormatSlots::Stored<Z_VID_PROPS> video;
    FormatSlots::Stored<Z_AUD_PROPS> sound;
    formats.SetVideo(eZFT_Input, &pal, &video);
    formats.SetVideo(eZFT_Override, &correction, &video);

    SaveFileNode(document, tree, "../clip.mp4");
    SaveFormats(document, formats);
    // Compares the first 61 characters, which end right after "aspect_ratio=", so the way the
    // ratio is written doesn't matter here.
    EXPECT_EQ(SaveToString(document, -1).substr(0, 61),
              "<m_config in='1' name='clip' path='../clip.mp4' aspect_ratio=");
    EXPECT_EQ(GetNodeAttribute(document, "info::rate", ""), "25");

    otherFormats.SetAudio(eZFT_Input, &audio, &sound);
    LoadInputFormats(document, otherFormats);
    EXPECT_EQ(otherFormats.GetVideo(eZFT_Input).eVideoFormat, eZVF_PAL);
    EXPECT_EQ(otherFormats.GetAudio(eZFT_Input).nChannels, 0);    // the document has none
    // A document without formats empties the slots too; the picture format loaded above doesn't
    // stay.
    LoadInputFormats(XMLParse::CreateNode("m_config"), otherFormats);
    EXPECT_EQ(otherFormats.GetVideo(eZFT_Input).nWidth, 0);
}

}    // namespace
}    // namespace nolvaret
