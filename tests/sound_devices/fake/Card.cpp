// An ALSA plug-in that behaves like a card: it plays and records at the speed of the machine's clock. The files
// "<switches>.hung" and "<switches>.unplugged" break it.
#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <string>

namespace {

using Clock = std::chrono::steady_clock;

struct Card {
    snd_pcm_ioplug_t io{};
    // Path of the switch files without their endings.
    std::string switches;
    // Set by Start; Pointer derives the position from it.
    Clock::time_point started;
    snd_pcm_uframes_t position = 0;

    // Looks at the disk at each call, so a switch also works on a device that is already open, and
    // from another process.
    bool Is(const char* state) const { return access((switches + state).c_str(), F_OK) == 0; }
};

Card& CardOf(snd_pcm_ioplug_t* io) { return *static_cast<Card*>(io->private_data); }

int Start(snd_pcm_ioplug_t* io) {
    CardOf(io).started = Clock::now();
    return 0;
}

int Prepare(snd_pcm_ioplug_t* io) {
    // The count begins anew with each prepare, as ALSA's own count of frames does; otherwise
    // Pointer would compare unrelated positions.
    CardOf(io).position = 0;
    return CardOf(io).Is(".unplugged") ? -ENODEV : 0;
}

snd_pcm_sframes_t Pointer(snd_pcm_ioplug_t* io) {
    Card& card = CardOf(io);
    if (card.Is(".unplugged")) return -ENODEV;
    // A hung card repeats its last position: no error, but no progress either.
    if (io->state != SND_PCM_STATE_RUNNING || card.Is(".hung")) return card.position;
    // Taken from the time since the start, not added up call by call, so rounding doesn't pile up:
    // 0.1 s at 48000 is 4800.
    card.position = std::chrono::duration<double>(Clock::now() - card.started).count() * io->rate;
    // Playback runs dry past the last written frame, capture runs over when a full buffer is
    // unread. With 480 frames read and a buffer of 4800, the limit is 5280, reached after 110 ms.
    const snd_pcm_uframes_t limit = io->appl_ptr + (io->stream == SND_PCM_STREAM_CAPTURE ? io->buffer_size : 0);
    return card.position > limit ? -EPIPE : static_cast<snd_pcm_sframes_t>(card.position);
}

snd_pcm_sframes_t Transfer(snd_pcm_ioplug_t* io, const snd_pcm_channel_area_t* areas, snd_pcm_uframes_t offset,
                           snd_pcm_uframes_t size) {
    // Access is interleaved, so the first area spans both channels, and frames are multiplied by
    // the channels. Sound that is played is just dropped.
    if (io->stream == SND_PCM_STREAM_CAPTURE)
        std::fill_n(static_cast<int16_t*>(areas->addr) + offset * io->channels, size * io->channels, int16_t{1000});
    return size;
}

int PollEvents(snd_pcm_ioplug_t* io, pollfd*, unsigned, unsigned short* events) {
    uint64_t ticks = 0;
    // Reading rearms the descriptor: without it poll would return at once for ever. EAGAIN only
    // means that no tick has passed since.
    if (read(io->poll_fd, &ticks, sizeof ticks) < 0 && errno != EAGAIN) return -errno;
    // This asks Pointer, so an unplugged card or an overrun turns into POLLERR here. The
    // descriptor itself only ever signals POLLIN, whatever the direction.
    const snd_pcm_sframes_t available = snd_pcm_avail_update(io->pcm);
    const bool ready = available >= static_cast<snd_pcm_sframes_t>(io->period_size);
    *events = available < 0 ? POLLERR : !ready ? 0 : io->stream == SND_PCM_STREAM_CAPTURE ? POLLIN : POLLOUT;
    return 0;
}

int Close(snd_pcm_ioplug_t* io) {
    close(io->poll_fd);
    // The io structure lies inside the card, so it is gone after this; the descriptor has to be
    // closed before.
    delete &CardOf(io);
    return 0;
}

const snd_pcm_ioplug_callback_t kCallbacks = [] {
    snd_pcm_ioplug_callback_t callbacks{};
    callbacks.start = Start;
    callbacks.stop = [](snd_pcm_ioplug_t*) { return 0; };
    callbacks.prepare = Prepare;
    callbacks.pointer = Pointer;
    callbacks.transfer = Transfer;
    callbacks.poll_revents = PollEvents;
    callbacks.close = Close;
    return callbacks;
}();

// Needs the PCM that snd_pcm_ioplug_create makes, so it comes after that call.
void LimitFormats(snd_pcm_ioplug_t* io) {
    const unsigned access = SND_PCM_ACCESS_RW_INTERLEAVED, format = SND_PCM_FORMAT_S16_LE, rates[] = {44100, 48000};
    snd_pcm_ioplug_set_param_list(io, SND_PCM_IOPLUG_HW_ACCESS, 1, &access);
    snd_pcm_ioplug_set_param_list(io, SND_PCM_IOPLUG_HW_FORMAT, 1, &format);
    snd_pcm_ioplug_set_param_list(io, SND_PCM_IOPLUG_HW_RATE, 2, rates);
    snd_pcm_ioplug_set_param_minmax(io, SND_PCM_IOPLUG_HW_CHANNELS, 2, 2);
    snd_pcm_ioplug_set_param_minmax(io, SND_PCM_IOPLUG_HW_PERIOD_BYTES, 384, 1 << 16);
    snd_pcm_ioplug_set_param_minmax(io, SND_PCM_IOPLUG_HW_PERIODS, 2, 1024);
}

}    // namespace

extern "C" {

SND_PCM_PLUGIN_DEFINE_FUNC(fake_card) {
    (void)root;
    snd_config_t* entry = nullptr;
    const char* switches = nullptr;
    if (snd_config_search(conf, "switches", &entry) < 0 || snd_config_get_string(entry, &switches) < 0) return -EINVAL;

    Card* card = new Card;
    card->switches = switches;
    snd_pcm_ioplug_t* io = &card->io;
    io->version = SND_PCM_IOPLUG_VERSION;
    io->name = "fake card";
    io->flags = SND_PCM_IOPLUG_FLAG_BOUNDARY_WA;    // the pointer counts on instead of wrapping at the buffer's end
    io->callback = &kCallbacks;
    io->private_data = card;
    io->poll_events = POLLIN;
    io->poll_fd = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
    // A tick each 5 ms wakes whoever polls, and PollEvents then decides whether a period is ready.
    const itimerspec every5ms{{0, 5'000'000}, {0, 5'000'000}};
    timerfd_settime(io->poll_fd, 0, &every5ms, nullptr);
    // On failure there is no PCM whose closing would free the card and its timer, so that is done
    // here.
    if (const int error = card->Is(".unplugged") ? -ENODEV : snd_pcm_ioplug_create(io, name, stream, mode); error < 0) {
        Close(io);
        return error;
    }
    LimitFormats(io);
    *pcmp = io->pcm;
    return 0;
}

SND_PCM_PLUGIN_SYMBOL(fake_card)
}
