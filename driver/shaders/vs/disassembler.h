// Listings of token streams for the kernel debugger.
#pragma once

#include "driver/shaders/vs/tokens.h"

// The toolkit's text sink.
[[gnu::format(printf, 1, 2)]] void DebugTextPrintf(const char* format, ...);

// What both layouts print. With `dump` every token stands before its meaning.
class VsListing {
 public:
  // The layout is kept by reference and must outlive the listing.
  VsListing(const VsTokenLayout& layout, bool dump) : layout_(layout), dump_(dump) {}

  VsFault Version(uint32_t token) const;
  VsFault Comment(const VsTokens& comment) const;
  // Not const like its neighbours, since it counts instructions in number_.
  VsFault Instruction(const VsInstruction& instruction);
  VsFault End(uint32_t token) const;

 private:
  void PrintSource(uint32_t token) const;

  const VsTokenLayout& layout_;
  const bool dump_;
  uint32_t number_ = 1;  // of the next instruction
};

// Joins the listing to the visitor for layout 8. It hands each call on and returns the listing's
// answer; the byte pointer that comes with an instruction isn't used.
class CShaderDisasm8 final : public CShaderVisitor {
 public:
  explicit CShaderDisasm8(bool dump) : listing_(kVsLayout8, dump) {}
  VsFault Version(uint32_t token) override { return listing_.Version(token); }
  VsFault Comment(const VsTokens& comment) override { return listing_.Comment(comment); }
  VsFault Instruction(const VsInstruction& instruction, uint8_t*) override { return listing_.Instruction(instruction); }
  VsFault End(uint32_t token) override { return listing_.End(token); }

 private:
  VsListing listing_;
};

// The same for layout 9, whose visitor passes instructions without that pointer. Only the layout
// makes the text differ, so a change to the printing belongs in VsListing.
class CShaderDisasm9 final : public CShaderVisitor9 {
 public:
  explicit CShaderDisasm9(bool dump) : listing_(kVsLayout9, dump) {}
  VsFault Version(uint32_t token) override { return listing_.Version(token); }
  VsFault Comment(const VsTokens& comment) override { return listing_.Comment(comment); }
  VsFault Instruction(const VsInstruction& instruction) override { return listing_.Instruction(instruction); }
  VsFault End(uint32_t token) override { return listing_.End(token); }

 private:
  // Holds the instruction count, so a new listing needs a new object to start again at 1.
  VsListing listing_;
};
