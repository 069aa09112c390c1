import type { NativeMessageNotice } from '@/android/push/message-notices';
import { messagePresenceVisible } from '@/android/reception/reception-state';
import { timePassed } from '@/basics/time-passed';
import { isStartCallFailure } from '@/calls/state/call-state';
import { textForReader } from '@/model/activities/quotes';
import { type SocialLetter, togetherNoticeUnread } from '@/model/letters/social-letter';
import { locationVisible, locationWords } from '@/model/messages/live-location';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { shouldSoundIncoming } from '../../message-sound';
import type { Dialog } from './dialog';
import { receiptTime } from './home-alerts';
import type { Messenger } from './messenger';

/** What a new list of messages tells the user. */
type News = {
  /** Of the contact, the oldest first. */
  readonly received: readonly ChatMessage[];
  /** The user has just written something. */
  readonly hasWritten: boolean;
  /** An own message has left the device. */
  readonly hasSent: boolean;
};

/** Takes the messages that a chat shows from now on, and tells of the new ones. A history that was just loaded has none. */
export function showMessages(hub: Messenger, dialog: Dialog, messages: readonly ChatMessage[]): void {
  const { received, hasWritten, hasSent } = dialog.initialized ? newsOf(hub, dialog, messages) : NO_NEWS;
  dialog.messages = messages;
  if (received.length > 0) hub.seen.endAhead(dialog.contact.publicKey, Math.min(...received.map(receiptTime)));
  if (received.length > 0 || hasSent) dismissCallFailure(hub, dialog);
  if (hasSent) playSound(hub, dialog, 'sent');
  countUnread(hub, dialog, received.length > 0);
  if (hub.alerts.rememberHomeMessageAlerts(dialog.contact.publicKey)) hub.saveLocal().catch(() => {});
  const latest = received.at(-1);
  if (latest) {
    soundFor(hub, dialog, received).catch(() => {});
    announce(hub, dialog, latest);
  }
  // Whoever writes sees it at once. What comes in bunches is drawn in bunches.
  if (hasWritten) hub.emit();
  else hub.emitSoon();
}

/** An envelope to be opened together is announced, too, unless the user knows of it already. */
export function announceLetter(hub: Messenger, { contact }: Dialog, letter: SocialLetter): void {
  if (!togetherNoticeUnread(letter) || hub.closed || hub.blocked.has(contact.publicKey)) return;
  hub.messagePush.notifyIncomingMessage({ ...noticeOf(hub, contact, letter.id), together: true });
}

const NEW_MESSAGE = 'Новое сообщение: ';
const SOUND_PAUSE_MS = 1000;
const NO_NEWS: News = { received: [], hasWritten: false, hasSent: false };

function newsOf(hub: Messenger, { contact, messages: before }: Dialog, messages: readonly ChatMessage[]): News {
  const changed = changedMessages(before, messages);
  const earlier = new Map(changedMessages(messages, before).map(message => [historyKey(message), message]));
  const isNew = (message: ChatMessage) => !earlier.has(historyKey(message));
  return {
    received: changed.filter(
      message => message.from === 'peer' && isNew(message) && isWorthTelling(hub, contact.publicKey, messages, message),
    ),
    hasWritten: changed.some(message => message.from === 'me' && isNew(message)),
    hasSent: changed.some(
      message =>
        message.from === 'me' &&
        message.status !== 'pending' &&
        earlier.get(historyKey(message))?.status === 'pending' &&
        isWorthTelling(hub, contact.publicKey, messages, message),
    ),
  };
}

function isWorthTelling(
  hub: Messenger,
  peer: string,
  messages: readonly ChatMessage[],
  { id, from, text, deleted, forwarded, location }: ChatMessage,
): boolean {
  if (deleted || !(forwarded || locationVisible(location) || locationWords(text))) return false;
  const author = from === 'me' ? hub.publicKey : peer;
  return !hub.alerts.quietActivities(peer, messages).has(`${author}:${id}`);
}

/** Once messages flow, a call that could not be placed is no longer worth a notice. */
function dismissCallFailure(hub: Messenger, dialog: Dialog): void {
  if (!hub.callLog.dismissFailures(dialog)) return;
  if (isStartCallFailure(dialog.error)) dialog.error = '';
  hub.saveLocal().catch(() => {});
}

function countUnread(hub: Messenger, dialog: Dialog, hasReceived: boolean): void {
  const { contact, messages } = dialog;
  const peer = contact.publicKey;
  if (hub.visiblePeer === peer && messagePresenceVisible()) {
    if (hasReceived || dialog.unread > 0 || hub.toast.messagePeer === peer) hub.markRead(peer);
    return;
  }
  const readAt = hub.seen.readAt(peer) ?? Number.POSITIVE_INFINITY;
  dialog.unread = hub.alerts
    .recentMessages(peer, messages)
    .filter(
      message => receiptTime(message) > readAt && !message.voice && isWorthTelling(hub, peer, messages, message),
    ).length;
}

function announce(hub: Messenger, dialog: Dialog, message: ChatMessage): void {
  const { contact } = dialog;
  const peer = contact.publicKey;
  hub.messagePush.notifyIncomingMessage({ ...noticeOf(hub, contact, message.id), body: textForReader(message) });
  if (hub.visiblePeer === peer) return;
  hub.toast.say(NEW_MESSAGE + contact.name, peer);
}

/** What the device has announced by itself isn't heard a second time. */
async function soundFor(hub: Messenger, dialog: Dialog, received: readonly ChatMessage[]): Promise<void> {
  const peer = dialog.contact.publicKey;
  const chat = `p:${peer}`;
  const eventOf = ({ id, time }: ChatMessage) => ({ event: `${chat}:${id}`, time });
  const history = () => dialog.messages.filter(({ from }) => from === 'peer').map(eventOf);
  const isVisible = () => hub.isForegroundChat(peer);
  const isAllowed = await shouldSoundIncoming(hub.publicKey!, chat, received.map(eventOf), history, isVisible);
  if (isAllowed && hub.dialogs.get(peer) === dialog) playSound(hub, dialog, 'message');
}

/** Many messages at once are one sound. */
function playSound(hub: Messenger, dialog: Dialog, kind: 'message' | 'sent'): void {
  if (timePassed(hub.soundedAt) < SOUND_PAUSE_MS) return;
  hub.soundedAt = Date.now();
  hub.sound(kind, () => dialog.contact.notificationSound);
}

function noticeOf(hub: Messenger, contact: Dialog['contact'], id: string): NativeMessageNotice {
  const { publicKey, name, notificationSound } = contact;
  const notice = { id, owner: hub.publicKey!, peer: publicKey, name };
  return notificationSound === undefined ? notice : { ...notice, personalSound: notificationSound };
}
