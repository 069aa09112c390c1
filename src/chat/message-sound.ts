import { isRecord } from '@/basics/record-checks';
import { androidRuntime } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { type AlertEvent, createAnnouncedMessageAlerts, type MessageAlertSnapshot } from './announced-alerts';

const NOTHING: MessageAlertSnapshot = { owner: '', events: [] };

const alerts = createAnnouncedMessageAlerts();
/** The newest look at what the device has announced, and how many there were. */
let capture = Promise.resolve();
let captures = 0;

/** Begins to follow what the device announces while the app is out of sight. */
export function watchAnnouncedAlerts(): void {
  if (captures > 0) return;
  captureAlerts();
  appState.watch(state => {
    if (state === 'active') captureAlerts();
  });
}

function captureAlerts(): void {
  const own = ++captures;
  capture = readSnapshot()
    .catch(() => NOTHING)
    .then(snapshot => {
      if (own === captures) alerts.snapshot(snapshot);
    });
}

async function readSnapshot(): Promise<MessageAlertSnapshot> {
  const reply = await androidRuntime().messageAlertSnapshot?.();
  if (!isRecord(reply) || typeof reply.owner !== 'string' || !Array.isArray(reply.events)) return NOTHING;
  return { owner: reply.owner, events: reply.events.filter(event => typeof event === 'string') };
}

/**
 * Whether new messages may be heard in the app. `chatKey` is "g:" and the group's id, or "p:" and the contact's key; `history`
 * gives all messages of others in the chat, and `isVisible` says whether it is on screen. It never fails.
 */
export async function shouldSoundIncoming(
  owner: string,
  chatKey: string,
  events: readonly AlertEvent[],
  history: () => readonly AlertEvent[],
  isVisible?: () => boolean,
): Promise<boolean> {
  watchAnnouncedAlerts();
  let awaited = 0;
  while (awaited !== captures) {
    awaited = captures;
    await capture;
  }
  const isAllowed = alerts.allows(owner, chatKey, events, history);
  const isSeen = () => isVisible?.() === true && appState.current === 'active';
  if (!isAllowed || !isSeen()) return isAllowed;
  const status = await androidRuntime()
    .notificationStatus()
    .catch(() => undefined);
  return !(status?.appForeground && isSeen());
}
