import {
  AndroidImportance,
  AndroidNotificationVisibility,
  addNotificationResponseReceivedListener,
  clearLastNotificationResponse,
  DEFAULT_ACTION_IDENTIFIER,
  dismissNotificationAsync,
  getLastNotificationResponse,
  getPermissionsAsync,
  getPresentedNotificationsAsync,
  type NotificationResponse,
  requestPermissionsAsync,
  scheduleNotificationAsync,
  setBadgeCountAsync,
  setNotificationChannelAsync,
  setNotificationHandler,
} from 'expo-notifications';
import { createListeners } from '@/basics/listeners';

/** What the app needs to know again when a notice is tapped, or looked for among those shown. */
export type NoticeData = { [name: string]: string };

export type Notice = {
  id: string;
  title: string;
  body: string;
  /** The phone's settings list the kinds that a person can switch off, under these names. */
  kind: { id: string; name: string };
  sound: boolean;
  /** The address of the sound, or an empty text. A phone plays the one that its owner chose in the settings. */
  soundUri: string;
  vibration: boolean;
  /** Until it is tapped or withdrawn: a call rings longer than a notice is usually seen. */
  stays?: boolean;
  data: NoticeData;
};

export type NoticeTap = { id: string; data: NoticeData };

/** Whether there can be any, once people allow them. */
export const hasNotices: boolean = true;

/** Messages outside of the app's own window: in the phone's drawer, or beside the browser. */
export type Notices = {
  permission(): Promise<'granted' | 'prompt' | 'denied'>;
  /** Shows the system's question where it may still be asked. Settles in any case, answered or not: true means granted. */
  ask(): Promise<boolean>;
  /** Takes the place of a notice with the same id. Shows nothing without permission. */
  show(notice: Notice): Promise<void>;
  shown(): Promise<NoticeTap[]>;
  withdraw(ids: readonly string[]): Promise<void>;
  /** Takes the oldest tap that waits, also one that started the app. */
  takeTap(): Promise<NoticeTap | null>;
  /** Calls `listener` when a tap may be waiting. */
  watchTaps(listener: () => void): () => void;
  /** The number on the app's icon, from 0 to 999999. On a phone 0 withdraws every notice, too. */
  setBadge(count: number): Promise<void>;
};

const VIBRATION = [0, 250, 150, 250];
/** For what stays: as long as a call rings. It ends when the notice is withdrawn. */
const LONG_VIBRATION = [0, ...Array(22).fill([600, 1400]).flat()];

const vibrationOf = ({ vibration, stays }: Notice) => (!vibration ? [0] : stays ? LONG_VIBRATION : VIBRATION);

/** A channel's sound and vibration are fixed once it exists, so there is one for each choice. The settings list them all. */
async function channelFor(notice: Notice): Promise<string> {
  const { kind, sound, vibration, stays } = notice;
  const id = [kind.id, sound && 'sound', vibration && 'vibration'].filter(Boolean).join('-');
  await setNotificationChannelAsync(id, {
    name: [kind.name, sound && '🔊', vibration && '📳'].filter(Boolean).join(' '),
    importance: sound || vibration || stays ? AndroidImportance.HIGH : AndroidImportance.LOW,
    lockscreenVisibility: AndroidNotificationVisibility.PRIVATE,
    ...(!sound && { sound: null }),
    enableVibrate: vibration,
    ...(vibration && { vibrationPattern: vibrationOf(notice) }),
  });
  return id;
}

/** Until then, notices that were shown may still be on their way. By `performance.now`: a clock can be set back. */
let settlesAt = 0;
const SETTLING_MS = 1000;

const taps: NoticeTap[] = [];
const tapListeners = createListeners();
let isListening = false;
let lastTap = '';

function collect({ actionIdentifier, notification }: NotificationResponse): void {
  clearLastNotificationResponse();
  // The tap that started the app can come twice: as the last one, and as an event.
  const tap = `${notification.date} ${notification.request.identifier}`;
  if (actionIdentifier !== DEFAULT_ACTION_IDENTIFIER || tap === lastTap) return;
  lastTap = tap;
  taps.push({ id: notification.request.identifier, data: notification.request.content.data as NoticeData });
  tapListeners.notify();
}

function listen(): void {
  if (isListening) return;
  isListening = true;
  addNotificationResponseReceivedListener(collect);
  const first = getLastNotificationResponse();
  if (first) collect(first);
}

// Whoever shows a notice has seen to it that it is wanted. Without this the phone drops those of an app in front, and for
// a moment after it has been left.
const ALWAYS = { shouldShowBanner: true, shouldShowList: true, shouldPlaySound: true, shouldSetBadge: false };

export const notices: Notices = {
  async permission() {
    const { granted, canAskAgain } = await getPermissionsAsync();
    if (granted) return 'granted';
    return canAskAgain ? 'prompt' : 'denied';
  },
  ask: async () => (await requestPermissionsAsync()).granted,
  async show(notice) {
    const { id, title, body, sound, vibration, stays, data } = notice;
    setNotificationHandler({ handleNotification: async () => ALWAYS });
    await scheduleNotificationAsync({
      identifier: id,
      // A phone shows nothing on top that neither sounds nor vibrates, be it for no time at all.
      content: { title, body, data, sound, ...((vibration || stays) && { vibrate: vibrationOf(notice) }) },
      trigger: { channelId: await channelFor(notice) },
    });
    settlesAt = performance.now() + SETTLING_MS;
  },
  async shown() {
    const presented = await getPresentedNotificationsAsync();
    return presented.map(({ request }) => ({
      id: request.identifier,
      data: (request.content.data ?? {}) as NoticeData,
    }));
  },
  async withdraw(ids) {
    for (const id of ids) {
      // Withdrawn on its way, it would be shown for good. No timer: out of sight they stand still.
      while (performance.now() < settlesAt && !(await notices.shown()).some(shown => shown.id === id));
      await dismissNotificationAsync(id);
    }
  },
  async takeTap() {
    listen();
    return taps.shift() ?? null;
  },
  watchTaps(listener) {
    listen();
    return tapListeners.add(listener);
  },
  async setBadge(count) {
    await setBadgeCountAsync(count);
  },
};
