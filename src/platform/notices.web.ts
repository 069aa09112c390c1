import { createAudioPlayer } from './audio-player';
import type { Notice, NoticeData, Notices } from './notices';
import { takeArrival } from './service-worker/arrivals';
import { serviceWorker, watchArrivals } from './service-worker/registration';
import { vibrate } from './vibration';

const LONGEST_QUESTION_MS = 20_000;
const VIBRATION_MS = 300;

const system = globalThis.Notification as typeof Notification | undefined;
async function shownNotices(wanted?: { tag: string }): Promise<Notification[]> {
  const worker = await globalThis.navigator?.serviceWorker?.getRegistration();
  return (await worker?.getNotifications(wanted)) ?? [];
}

/** Browsers answer late, or never, while nobody looks at their question. */
function question(): Promise<boolean> {
  const answer = system!.requestPermission().then(permission => permission === 'granted');
  return Promise.race([answer, new Promise<false>(resolve => setTimeout(resolve, LONGEST_QUESTION_MS, false))]);
}

const askOnClick = () => void question();

/** The browser's own sound is the same for all, and often there is none. */
async function playSound({ sound, soundUri }: Notice): Promise<boolean> {
  if (!sound || !soundUri) return false;
  try {
    await createAudioPlayer(soundUri).play();
    return true;
  } catch {
    // A page that nobody has touched yet may not play.
    return false;
  }
}

export const notices: Notices = {
  async permission() {
    if (!system || !globalThis.navigator?.serviceWorker) return 'denied';
    return system.permission === 'default' ? 'prompt' : system.permission;
  },
  async ask() {
    if ((await notices.permission()) !== 'prompt') return system?.permission === 'granted';
    if (navigator.userActivation?.isActive !== false) return question();
    // Most browsers hide a question that comes out of nowhere: the next click brings it.
    document.addEventListener('click', askOnClick, { once: true });
    return false;
  },
  async show(notice) {
    const worker = (await notices.permission()) === 'granted' && (await serviceWorker());
    if (!worker) return;
    const { id, title, body, sound, vibration, data } = notice;
    const alerts = sound || vibration;
    const hasPlayed = await playSound(notice);
    // A browser refuses a silent notice that vibrates.
    if (hasPlayed && vibration) vibrate(VIBRATION_MS);
    const options = {
      body,
      data,
      tag: id,
      icon: '/icon.png',
      silent: hasPlayed || !alerts,
      // One that takes another's place would come without a word.
      renotify: alerts,
      ...(vibration && !hasPlayed && { vibrate: [VIBRATION_MS] }),
    };
    await worker.showNotification(title, options);
  },
  shown: async () => (await shownNotices()).map(({ tag, data }) => ({ id: tag, data: (data ?? {}) as NoticeData })),
  async withdraw(ids) {
    for (const id of ids) for (const notice of await shownNotices({ tag: id })) notice.close();
  },
  takeTap: () => takeArrival('tap'),
  watchTaps(listener) {
    void serviceWorker();
    return watchArrivals('tap', listener);
  },
  async setBadge(count) {
    // Only an installed app has an icon; of any other one sees the tab.
    document.title = `${count > 0 ? `(${count}) ` : ''}${document.title.replace(/^\(\d+\) /, '')}`;
    await (count > 0 ? navigator.setAppBadge?.(count) : navigator.clearAppBadge?.());
  },
};
