import { t } from '@/core/i18n/language';
import { androidRuntime } from '@/native/android-runtime';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import { appState } from '@/platform/app-state';
import { loadEntryProtection } from '../entry-protection';
import { androidMessagesEnabled } from '../reception/notification-policy';
import { androidReceptionEnabled } from '../reception/reception-state';
import { registerNativeReceptionWork } from '../reception/reception-work';
import { notificationPreview } from './text-preview';

export type NativeMessageNotice = {
  id: string;
  owner: string;
  peer?: string;
  groupId?: string;
  name?: string;
  /** Absent for an envelope to be opened together. */
  body?: string;
  together?: boolean;
  /** The contact's own choice in place of the general one. */
  personalSound?: boolean;
};

/** How a message makes itself heard. `soundUri` is the address of a file on this device, or empty. */
export type MessageAlert = { sound: boolean; vibration: boolean; soundName: string; soundUri: string };

type AlertChoice = (notice: NativeMessageNotice) => Promise<MessageAlert>;

let chooseAlert: AlertChoice | undefined;
/** Each notice of a person that is shown, with that person's key. */
const shownPeers = new Map<string, string>();
const running = new Set<Promise<void>>();

/** The app hands in the choice of sounds at its start. */
export function provideMessageAlerts(choice: AlertChoice): void {
  if (!chooseAlert) registerNativeReceptionWork(() => Promise.all(running), 'message-notification');
  chooseAlert = choice;
}

/**
 * Announces a message while nobody looks at the app. It never fails. `isCurrent` says whether the message still counts:
 * it is asked before every step.
 */
export function notifyNativeMessage(notice: NativeMessageNotice, isCurrent: () => boolean = () => true): Promise<void> {
  const work = post(notice, isCurrent)
    .catch(() => nativeReceptionTrace('message-failed'))
    .finally(() => running.delete(work));
  running.add(work);
  return work;
}

async function post(notice: NativeMessageNotice, isCurrent: () => boolean): Promise<void> {
  if (!(await mayPost(isCurrent))) return;
  nativeReceptionTrace('message-start');
  if (!chooseAlert) throw new Error('The choice of message sounds was not provided');
  const alert = await chooseAlert(notice);
  if (!(await mayPost(isCurrent))) return;
  const isProtected = await loadEntryProtection();
  if (!(await mayPost(isCurrent)) || !isCurrent()) return;
  await androidRuntime().notifyMessage({
    ...notice,
    ...(notice.together && { envelopeId: notice.id }),
    title: t(notice.together ? 'Откроем вместе' : notice.groupId ? 'Общие чаты' : 'Новое сообщение'),
    // A locked app shows nothing of what was written.
    body: (!isProtected && bodyOf(notice)) || t('Новое сообщение'),
    ...alert,
  });
  nativeReceptionTrace('message-prepared');
  if (notice.peer && !notice.together) shownPeers.set(notice.id, notice.peer);
}

const bodyOf = ({ together, body }: NativeMessageNotice) =>
  together ? t('Откроем вместе') : notificationPreview(body);

async function mayPost(isCurrent: () => boolean): Promise<boolean> {
  if (!isCurrent()) return false;
  if (await isInFront()) {
    nativeReceptionTrace('message-foreground');
    return false;
  }
  if (androidReceptionEnabled() && androidMessagesEnabled()) return isCurrent();
  nativeReceptionTrace('message-disabled');
  return false;
}

async function isInFront(): Promise<boolean> {
  const status = await androidRuntime()
    .notificationStatus()
    .catch(() => undefined);
  return status?.appForeground ?? appState.current === 'active';
}

/** Withdraws the notices of a group. */
export function clearNativeGroupNotifications(groupId: string): void {
  androidRuntime()
    .clearMessage(`group:${groupId}`)
    .catch(() => {});
}

/** Withdraws the notices of a person whose chat is being looked at, or who was blocked or removed. */
export function clearNativePeerNotifications(peer: string): void {
  for (const [id, sender] of shownPeers) {
    if (sender !== peer) continue;
    shownPeers.delete(id);
    androidRuntime()
      .clearMessage(id)
      .catch(() => {});
  }
}
