#!/usr/bin/env python3
"""first_client.py MODULE [ITEM...]: first_client.cpp in Python, with nothing but ctypes.

An interface pointer leads to a table of functions, whose places are in interfaces.py. Each takes that pointer first.
Texts are UTF-16, and results below 0 are failures.
"""
import sys
import threading
import uuid
from ctypes import CDLL, CFUNCTYPE, POINTER, byref, c_int32, c_int64, c_uint16, c_void_p, cast, string_at

from interfaces import INTERFACES, place

CLSID_ZPLAYLIST = "34CE4E54-20ED-4811-A3A2-80738A171F20"  # from include/nolvaret/Ids.h

# Each method that we call: its interface and its arguments.
P = c_void_p
METHODS = {
    "PropsSet": ("IZProps", P, P),
    "ObjectClose": ("IZObject",),
    "ObjectCallbackSetFunc": ("IZObject", P, P, c_int64),
    "FilePlayStart": ("IZFile",),
    "PlaylistAdd": ("IZPlaylist", P, P, P, P, P),
    "FrameVideoGetBytes": ("IZFrame", P, P),
}
QUERY_INTERFACE, RELEASE = 0, 2


def guid(text):
    return uuid.UUID(text).bytes_le


def utf16(text):
    return (text + "\0").encode("utf-16-le", "surrogatepass")


def from_utf16(units):
    length = 0
    while units and units[length]:
        length += 1
    return string_at(units, 2 * length).decode("utf-16-le", "surrogatepass") if length else ""


def check(result, what):
    if result < 0:
        raise OSError(f"{what}: error 0x{result & 0xFFFFFFFF:08X}")


def function(interface, at, *arguments):
    table = cast(interface, POINTER(POINTER(c_void_p)))[0]
    return CFUNCTYPE(c_int32, c_void_p, *arguments)(table[at])


def call(unknown, method, *values):
    """Asks the object for the method's interface, calls the method, and gives the interface back."""
    name, *arguments = METHODS[method]
    interface_id, at = place(method, name)
    interface = c_void_p()
    check(function(unknown, QUERY_INTERFACE, P, P)(unknown, guid(interface_id), byref(interface)), method)
    result = function(interface, at, *arguments)(interface, *values)
    function(interface, RELEASE)(interface)
    check(result, method)


def main(module, *items):
    ended = threading.Event()
    sizes = []
    text = POINTER(c_uint16)

    # Both run on threads of the engine, and must stay until the list is closed.
    @CFUNCTYPE(c_int32, c_int64, text, text, text, P)
    def on_event(_user_data, _channel, event, param, _object):
        print(from_utf16(event), from_utf16(param))
        if from_utf16(event) == "EOL":
            ended.set()
        return 0

    @CFUNCTYPE(c_int32, c_int64, text, P)
    def on_frame(_user_data, _channel, frame):
        size, pixels = c_int32(), c_void_p()
        call(frame, "FrameVideoGetBytes", byref(size), byref(pixels))  # show them
        sizes.append(size.value)
        return 0

    playlist = c_void_p()
    made = CDLL(module).CoCreateInstance(guid(CLSID_ZPLAYLIST), None, 0, guid(INTERFACES["IZPlaylist"][0]), byref(playlist))
    check(made, "the engine")
    try:
        call(playlist, "PropsSet", utf16("loop"), utf16("false"))
        call(playlist, "PropsSet", utf16("object::on_frame.sync"), utf16("true"))  # frames with picture and sound
        call(playlist, "ObjectCallbackSetFunc", on_event, on_frame, 0)
        for item, params in [(item, "") for item in items] or [("colorbars-hd", "duration=1")]:
            call(playlist, "PlaylistAdd", None, utf16(item), utf16(params), None, None)
        call(playlist, "FilePlayStart")
        ended.wait()
    finally:
        call(playlist, "ObjectClose")  # also before an early exit: no call may come into a Python that ends
        function(playlist, RELEASE)(playlist)
    print(f"{len(sizes)} frames, the largest of {max(sizes)} bytes")


if __name__ == "__main__":
    if len(sys.argv) < 2:
        sys.exit("Usage: first_client.py MODULE [ITEM...], where MODULE is the path of ZPlaylist.so")
    main(*sys.argv[1:])
