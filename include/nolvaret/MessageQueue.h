// Events on a thread of the client's own, such as that of its user interface.
//
// A thread that has opened a queue and then advises a sink gets all events and frames of that object itself, those for
// its callback too, whenever it dispatches. That lasts until the object's last sink is unadvised, or the object or the
// queue is closed; from then on a thread of the engine delivers, as it does for everybody else. The option
// "object::events.use_window" false keeps an object out of this.
//
//     int32_t descriptor = -1;
//     MessageQueueOpen(&descriptor);
//     point->Advise(sink, &cookie);
//     pollfd waiting[] = {{descriptor, POLLIN}, {yourOwn, POLLIN}};
//     while (poll(waiting, 2, -1) > 0)
//         if (waiting[0].revents) MessageQueueDispatch(0);
#pragma once
#include <nolvaret/Com.h>

#pragma GCC visibility push(default)
extern "C" {
// Gives the calling thread a queue; S_FALSE when it has one. The descriptor (optional) is readable while messages wait.
// It is the queue's: only poll it.
HRESULT MessageQueueOpen(int32_t* descriptor);
// Delivers what waits, here and now. Waits so many milliseconds for the first message; S_FALSE when none came,
// E_UNEXPECTED without a queue.
HRESULT MessageQueueDispatch(uint32_t milliseconds);
// The end of the thread does the same. S_FALSE without a queue.
HRESULT MessageQueueClose();
}
#pragma GCC visibility pop
