// Everything that a client needs.
#pragma once
#include <nolvaret/BStr.h>
#include <nolvaret/ClassInfo.h>
#include <nolvaret/ClientObjects.h>
#include <nolvaret/ComPtr.h>
#include <nolvaret/Frames.h>
#include <nolvaret/Interfaces.h>
#include <nolvaret/MessageQueue.h>
