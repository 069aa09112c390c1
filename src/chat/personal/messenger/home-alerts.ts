import { sharedTime } from '@/basics/shared-time';
import { isMissedCall } from '@/calls/state/call-log-entry';
import { pairEpoch, pairState } from '@/core/storage/history/pair-state';
import { quietActivityKeys } from '@/model/activities/quiet-activities';
import { markSocialHomeSeen } from '@/model/envelopes/letter-store';
import { LOCATION_HIDE_DELAY_MS, locationVisible } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Messenger } from './messenger';

/** What came since the user last looked. */
export type HomeAlertCounts = { readonly text: number; readonly voice: number; readonly missed: number };

export type MessageCounts = Pick<HomeAlertCounts, 'text' | 'voice'>;

/** Up to which times the messages of a contact don't count. */
type SeenMarks = { readonly all: number; readonly texts: number; readonly voices: number };

type Counted = {
  readonly counts: MessageCounts;
  readonly marks: SeenMarks;
  /** The counts hold between the two times: then a shared location is no longer shown. */
  readonly from: number;
  readonly until: number;
};

const NONE: MessageCounts = { text: 0, voice: 0 };

// A chat replaces its list with every change, so what was found out about a list holds as long as the list lives.
const counted = new WeakMap<readonly ChatMessage[], Counted>();
const quiet = new WeakMap<readonly ChatMessage[], ReadonlySet<string>>();

export const homeAlertsOperations = {
  homeAlerts(this: Messenger, peer: string): HomeAlertCounts {
    const { text, voice } = unseenMessages(this, peer);
    return { text, voice, missed: this.missedHomeCalls(peer) };
  },

  /** Without a read mark no texts of an open chat count, but all of one that is read from the disk while `offline`. */
  messageHomeAlerts(this: Messenger, peer: string, messages: readonly ChatMessage[], offline = false): MessageCounts {
    const marks: SeenMarks = {
      all: Math.max(this.homeAlertsSeenAt, this.homePeerSeenAt.get(peer) ?? 0),
      texts: this.reads.get(peer) ?? (offline ? 0 : Number.POSITIVE_INFINITY),
      voices: this.homeVoiceSeenAt.get(peer) ?? 0,
    };
    const now = sharedTime();
    const known = counted.get(messages);
    if (known && isSame(known.marks, marks) && known.from <= now && now < known.until) return known.counts;

    let text = 0;
    let voice = 0;
    let until = Number.POSITIVE_INFINITY;
    for (const message of messages) {
      if (!isUnseen(message, marks) || this.quietActivities(peer, messages).has(`${peer}:${message.id}`)) continue;
      const { location } = message;
      if (location && !message.forwarded) {
        if (!locationVisible(location, now)) continue;
        until = Math.min(until, location.expiresAt + LOCATION_HIDE_DELAY_MS);
      }
      if (message.voice) voice++;
      else text++;
    }
    const counts = { text, voice };
    counted.set(messages, { counts, marks, from: now, until });
    return counts;
  },

  /** Notes what the home screen shows of an open chat, for the next start. Whether that is news: then save the record. */
  rememberHomeMessageAlerts(this: Messenger, peer: string): boolean {
    const dialog = this.dialogs.get(peer);
    if (!dialog?.initialized) return false;
    const { text, voice } = this.messageHomeAlerts(peer, dialog.messages);
    const epoch = dialog.contact.pairEpoch;
    const known = this.homeMessageAlerts.get(peer);
    const isKnown = known ? known.text === text && known.voice === voice && known.epoch === epoch : !text && !voice;
    if (isKnown) return false;
    this.homeMessageAlerts.set(peer, { text, voice, epoch });
    this.homeAlertsRevision++;
    return true;
  },

  /** The user has seen what came from a contact, or from everybody. */
  dismissHomeAlerts(this: Messenger, peer?: string): void {
    const { identity } = this;
    if (identity) markSocialHomeSeen(identity, peer).catch(() => {});
    const now = Date.now();
    if (peer === undefined) {
      this.homeAlertsSeenAt = Math.max(now, this.homeAlertsSeenAt);
      if (this.homeMessageAlerts.size > 0) this.homeAlertsRevision++;
      this.homeMessageAlerts.clear();
    } else {
      this.homePeerSeenAt.set(peer, Math.max(now, this.homePeerSeenAt.get(peer) ?? 0));
      this.homeMessageAlerts.set(peer, { ...NONE, epoch: identity && pairEpoch(identity.publicKey, peer) });
      this.homeAlertsRevision++;
    }
    this.saveLocal().catch(() => {});
    this.emit();
  },

  /** The messages that raise no notice and don't count, by author and id with a colon between. */
  quietActivities(this: Messenger, peer: string, messages: readonly ChatMessage[]): ReadonlySet<string> {
    const own = this.identity?.publicKey;
    const known = quiet.get(messages);
    if (known || !own) return known ?? new Set();
    // Nearly no chat has activities, whose texts all end with a brace.
    const mayHaveSome = messages.some(({ text }) => text.endsWith('}'));
    const entries = mayHaveSome
      ? messages.map(message => ({ message, author: message.from === 'me' ? own : peer }))
      : [];
    const keys = quietActivityKeys(entries, [own, peer]);
    quiet.set(messages, keys);
    return keys;
  },

  missedHomeCalls(this: Messenger, peer: string): number {
    const seenAt = sharedTime(
      Math.max(this.homeAlertsSeenAt, this.homeCallAlertsSeenAt, this.homePeerSeenAt.get(peer) ?? 0),
    );
    return this.logs.filter(call => call.peer === peer && call.time > seenAt && call.incoming && isMissedCall(call))
      .length;
  },
};

/** When a message came to this device, as far as that is known. */
export function receiptTime({ receivedAt, time }: ChatMessage): number {
  return receivedAt ?? time;
}

/** From the open chat, or what was stored of it. Nothing of a blocked contact, or of a pairing that is over. */
function unseenMessages(hub: Messenger, peer: string): MessageCounts {
  const dialog = hub.dialogs.get(peer);
  const stored = hub.homeMessageAlerts.get(peer);
  const pair = hub.identity && pairState(hub.identity.publicKey, peer);
  const epoch = dialog?.initialized ? dialog.contact.pairEpoch : stored?.epoch;
  const isPaired = !pair || (pair.active && pair.cleaned && pair.epoch === epoch);
  if (hub.blocked.has(peer) || !isPaired) return NONE;
  if (dialog?.initialized) return hub.messageHomeAlerts(peer, dialog.messages);
  return stored && (!dialog || dialog.contact.pairEpoch === epoch) ? stored : NONE;
}

function isSame(one: SeenMarks, other: SeenMarks): boolean {
  return one.all === other.all && one.texts === other.texts && one.voices === other.voices;
}

/** Opening the chat, not its read mark, is what counts for files. */
function isUnseen(message: ChatMessage, { all, texts, voices }: SeenMarks): boolean {
  const { from, deleted, readAt, voice, attachment } = message;
  if (from === 'me' || deleted || readAt) return false;
  const time = receiptTime(message);
  return time > all && (voice ? time > voices : attachment !== undefined || time > texts);
}
