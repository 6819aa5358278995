// A client's character generator: a plug-in that the engine only calls, one call after the other on threads of its own.
// It answers IZPlugin and both of these.
#pragma once
#include <nolvaret/Interfaces.h>

// A slot is a method's place in the virtual table, counted from 0. IUnknown fills 0 to 2, so
// numbering starts at 3. The placeholders have a body, so a plug-in needs to write only the named
// methods.
#define Z_RESERVED(slot) virtual HRESULT Reserved##slot() { return E_NOTIMPL; }    // keeps the next slots in place

// The two ids differ in a single digit, the last of the first group.
Z_INTERFACE(ICgEngine,       "19E97A91-BB5A-4446-897A-6A6177AF963E")
Z_INTERFACE(ICgEngineTiming, "19E97A92-BB5A-4446-897A-6A6177AF963E")

struct ICgEngine : IUnknown {
    // These 15 placeholders fill 3 to 17. Adding, removing or moving one shifts each method after
    // it, and a plug-in built with the former layout would get the wrong calls.
    Z_RESERVED(3) Z_RESERVED(4) Z_RESERVED(5) Z_RESERVED(6) Z_RESERVED(7) Z_RESERVED(8) Z_RESERVED(9) Z_RESERVED(10)
    Z_RESERVED(11) Z_RESERVED(12) Z_RESERVED(13) Z_RESERVED(14) Z_RESERVED(15) Z_RESERVED(16) Z_RESERVED(17)
    virtual HRESULT CgItemInfoGet(const char16_t* item, int32_t reserved, CG_ITEM_INFO* info) = 0;    // slot 18
    Z_RESERVED(19) Z_RESERVED(20) Z_RESERVED(21) Z_RESERVED(22)
    virtual HRESULT CgItemSet(const char16_t* item, const char16_t* type, const char16_t* content, void* reserved,
                              int32_t rampMs) = 0;                                                    // slot 23
    // Slot 24, directly after CgItemSet.
    virtual HRESULT CgItemHide(const char16_t* item, int32_t delayMs, int32_t rampMs) = 0;
    // Slot 25; the placeholders go on at 26.
    virtual HRESULT CgItemShow(const char16_t* item, int32_t show, int32_t delayMs, int32_t rampMs) = 0;
    // Forty-four placeholders, 26 to 69, lead up to slot 70.
    Z_RESERVED(26) Z_RESERVED(27) Z_RESERVED(28) Z_RESERVED(29) Z_RESERVED(30) Z_RESERVED(31) Z_RESERVED(32)
    Z_RESERVED(33) Z_RESERVED(34) Z_RESERVED(35) Z_RESERVED(36) Z_RESERVED(37) Z_RESERVED(38) Z_RESERVED(39)
    Z_RESERVED(40) Z_RESERVED(41) Z_RESERVED(42) Z_RESERVED(43) Z_RESERVED(44) Z_RESERVED(45) Z_RESERVED(46)
    Z_RESERVED(47) Z_RESERVED(48) Z_RESERVED(49) Z_RESERVED(50) Z_RESERVED(51) Z_RESERVED(52) Z_RESERVED(53)
    Z_RESERVED(54) Z_RESERVED(55) Z_RESERVED(56) Z_RESERVED(57) Z_RESERVED(58) Z_RESERVED(59) Z_RESERVED(60)
    Z_RESERVED(61) Z_RESERVED(62) Z_RESERVED(63) Z_RESERVED(64) Z_RESERVED(65) Z_RESERVED(66) Z_RESERVED(67)
    Z_RESERVED(68) Z_RESERVED(69)
    virtual HRESULT CgCompositionPlay(const char16_t* composition, const char16_t* values, double rampIn, double showTime,
                                      double rampOut) = 0;                                            // slot 70
    Z_RESERVED(71) Z_RESERVED(72)
    virtual HRESULT CgCompositionCheck(const char16_t* name, int32_t* value) = 0;                     // slot 73
    // Six placeholders, 74 to 79.
    Z_RESERVED(74) Z_RESERVED(75) Z_RESERVED(76) Z_RESERVED(77) Z_RESERVED(78) Z_RESERVED(79)
    virtual HRESULT CgLoad(const char16_t* path, int32_t clear, const char16_t* params) = 0;          // slot 80
    Z_RESERVED(81) Z_RESERVED(82)
    virtual HRESULT CgFileTimeSet(double position, int32_t one) = 0;                                  // slot 83
};

// Derives from IUnknown and not from ICgEngine, so it has a table of its own and the slots start
// again at 3.
struct ICgEngineTiming : IUnknown {    // kind: 1 element or block, 0 composition
    // Four placeholders, 3 to 6, which puts CgTimelineStart in slot 7.
    Z_RESERVED(3) Z_RESERVED(4) Z_RESERVED(5) Z_RESERVED(6)
    virtual HRESULT CgTimelineStart(const char16_t* timeline, double offset, double cycle, int32_t stopOthers) = 0;
    // Nine placeholders, 8 to 16.
    Z_RESERVED(8) Z_RESERVED(9) Z_RESERVED(10) Z_RESERVED(11) Z_RESERVED(12) Z_RESERVED(13) Z_RESERVED(14)
    Z_RESERVED(15) Z_RESERVED(16)
    virtual HRESULT CgItemTimingSet(const char16_t* name, int32_t kind, const char16_t* value,
                                    const CG_TIMING* timing) = 0;                                     // slot 17
    // Slot 18, the last of this table.
    virtual HRESULT CgItemTimingReset(const char16_t* name, int32_t kind, int32_t reserved) = 0;
};

#undef Z_RESERVED
