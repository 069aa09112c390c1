import { createSerialQueue } from '@/basics/serial-queue';
import { resultWithin } from '@/basics/settles-within';
import { isApplePhone } from './apple-phone.web';
import { createAudioPlayer } from './audio-player';
import type { Notice, NoticeData, Notices } from './notices';
import { takeArrival } from './service-worker/arrivals';
import { serviceWorker, watchArrivals } from './service-worker/registration';
import { steadyTimers } from './steady-timers';
import { vibrate } from './vibration';

const LONGEST_QUESTION_MS = 20_000;
const LONGEST_SOUND_START_MS = 1000;
const VIBRATION_MS = 300;
/** Messages that come in a bunch are one sound. */
const SOUND_PAUSE_MS = 1000;

/** An iPhone lets the app do nothing while it is out of sight. */
export const hasNotices = 'Notification' in globalThis && !isApplePhone();

let heardAt = Number.NEGATIVE_INFINITY;

const system = hasNotices ? globalThis.Notification : undefined;

/** Chromium drops a notice for good when it is asked for those on show just as that one appears. */
const turns = createSerialQueue();

async function shownNotices(wanted?: { tag: string }): Promise<Notification[]> {
  const worker = await globalThis.navigator?.serviceWorker?.getRegistration();
  return worker ? turns.run('', () => worker.getNotifications(wanted)) : [];
}

/** Browsers answer late, or never, while nobody looks at their question. */
async function question(): Promise<boolean> {
  const answer = system!.requestPermission().then(permission => permission === 'granted');
  return (await resultWithin(answer, LONGEST_QUESTION_MS)) ?? false;
}

const askOnClick = () => void question();

/** The browser's own sound is the same for all, and often there is none. */
async function playSound({ sound, soundUri }: Notice): Promise<boolean> {
  if (!sound || !soundUri) return false;
  if (performance.now() - heardAt < SOUND_PAUSE_MS) return true;
  const player = createAudioPlayer(soundUri);
  player.watch(({ hasEnded }) => hasEnded && player.release());
  // A page that nobody has touched yet may not play, and one out of sight can be kept waiting until it is looked at.
  const hasPlayed = await new Promise<boolean>(resolve => {
    const endWait = steadyTimers.after(LONGEST_SOUND_START_MS, () => resolve(false));
    const play = player.play().then(
      () => resolve(true),
      () => resolve(false),
    );
    void play.finally(endWait);
  });
  if (hasPlayed) heardAt = performance.now();
  else player.release();
  return hasPlayed;
}

export const notices: Notices = {
  async permission() {
    if (!system || !globalThis.navigator?.serviceWorker) return 'denied';
    return system.permission === 'default' ? 'prompt' : system.permission;
  },
  async ask() {
    if ((await notices.permission()) !== 'prompt') return system?.permission === 'granted';
    if (navigator.userActivation?.isActive !== false) return question();
    // Most browsers hide a question that comes out of nowhere: the next click brings it, a button's included.
    document.addEventListener('click', askOnClick, { once: true, capture: true });
    return false;
  },
  async show(notice) {
    const worker = (await notices.permission()) === 'granted' && (await serviceWorker());
    if (!worker) return;
    const { id, title, body, sound, vibration, stays = false, data } = notice;
    const hasPlayed = await playSound(notice);
    // A browser refuses a silent notice that vibrates.
    const isSilent = hasPlayed || !sound;
    if (isSilent && vibration) vibrate(VIBRATION_MS);
    const options = {
      body,
      data,
      tag: id,
      icon: '/icon.png',
      silent: isSilent,
      // One that takes another's place would come without a word.
      renotify: sound || vibration,
      requireInteraction: stays,
      ...(vibration && !isSilent && { vibrate: [VIBRATION_MS] }),
    };
    await turns.run('', () => worker.showNotification(title, options));
  },
  shown: async () => (await shownNotices()).map(({ tag, data }) => ({ id: tag, data: (data ?? {}) as NoticeData })),
  async withdraw(ids) {
    for (const id of ids) for (const notice of await shownNotices({ tag: id })) notice.close();
  },
  takeTap: () => takeArrival('tap'),
  watchTaps(listener) {
    // The first notice then comes without a delay. Without permission there is none.
    if (system?.permission === 'granted') void serviceWorker();
    return watchArrivals('tap', listener);
  },
  async setBadge(count) {
    // Only an installed app has an icon; of any other one sees the tab.
    document.title = `${count > 0 ? `(${count}) ` : ''}${document.title.replace(/^\(\d+\) /, '')}`;
    await (count > 0 ? navigator.setAppBadge?.(count) : navigator.clearAppBadge?.());
  },
};
