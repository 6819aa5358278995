// A property node's content for others: as options of another object, and as plain text.
#pragma once
#include <string>

#include "proptree/Node.h"

namespace nolvaret {

// Hands the attributes at these paths to another object's properties, or to its attributes when it has none, each under
// its path. Returns how many there were. What the object answers doesn't matter.
int FlattenNodeTree(const XMLParse::XMLNodePtr& node, IUnknown* target, Names names);

// The same with all attributes, under their names behind the prefix; those of children as "child::name".
void FlattenNodeTree(const XMLParse::XMLNodePtr& node, IUnknown* target, std::string_view prefix, bool withChildren);

// The text of a node that holds rich text: its paragraphs ("p"), line breaks ("br") and tabs ("tab") as characters, or
// as "<br/>" and "<tab/>" in markup form. Other elements only give their content.
std::string MarkupToText(const XMLParse::XMLNodePtr& node, bool markupForm);

}    // namespace nolvaret
