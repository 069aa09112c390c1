import { createGrownList } from '@/basics/grown-list';
import { sharedTime } from '@/basics/shared-time';
import { isMissedCall } from '@/calls/state/call-log-entry';
import { pairEpoch, pairState } from '@/core/storage/history/pair-state';
import { quietActivityKeys } from '@/model/activities/quiet-activities';
import type { Contact } from '@/model/contacts/contact-record';
import { markSocialHomeSeen } from '@/model/letters/letter-store';
import { LOCATION_HIDE_DELAY_MS, locationVisible, locationWords } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import type { HubCore } from './hub-core';
import type { HomeMessageAlert, LocalRecord } from './local-record-format';

/** What came since the user last looked. */
export type HomeAlertCounts = { readonly text: number; readonly voice: number; readonly missed: number };

export type MessageCounts = Pick<HomeAlertCounts, 'text' | 'voice'>;

/** What is known of the alerts at the next start. */
type AlertsRecord = Pick<LocalRecord, 'homeMessageAlerts'>;

/** Up to which times the messages of a contact don't count. */
type Marks = { readonly all: number; readonly texts: number; readonly voices: number };

type Counted = {
  readonly counts: MessageCounts;
  readonly marks: Marks;
  /** The counts hold between the two times: then a shared location is no longer shown. */
  readonly from: number;
  readonly until: number;
};

/** Of a chat's lists, one after the other, only what has changed is looked at. */
type Look = (messages: readonly ChatMessage[]) => readonly ChatMessage[];

const NONE: MessageCounts = { text: 0, voice: 0 };
const NO_KEYS: ReadonlySet<string> = new Set();

// A chat replaces its list with every change, so what was found out about a list holds as long as the list lives.
const counted = new WeakMap<readonly ChatMessage[], Counted>();
const quiet = new WeakMap<readonly ChatMessage[], ReadonlySet<string>>();

/** What the home screen shows as new of each contact. */
export class HomeAlerts {
  /** What is shown of chats that are not loaded. */
  private homeMessageAlerts = new Map<string, HomeMessageAlert>();
  /** Rises with every change of `homeMessageAlerts`; the second is the value that was last stored. */
  private revision = 0;
  private savedRevision = 0;
  private readonly recent = new Map<string, { readonly since: number; readonly look: Look }>();
  private readonly steps = new Map<string, Look>();

  constructor(private readonly hub: HubCore) {}

  /** What came last has yet to be stored. */
  get hasUnsaved(): boolean {
    return this.savedRevision < this.revision;
  }

  load({ homeMessageAlerts }: AlertsRecord): void {
    this.homeMessageAlerts = homeMessageAlerts;
  }

  /** A copy to be stored. */
  record(): AlertsRecord {
    return { homeMessageAlerts: new Map(this.homeMessageAlerts) };
  }

  /** Gives what is to be called when the record of this moment was stored. */
  beginSave(): () => void {
    const { revision } = this;
    return () => {
      this.savedRevision = Math.max(this.savedRevision, revision);
    };
  }

  homeAlerts(peer: string): HomeAlertCounts {
    const { text, voice } = this.unseenMessages(peer);
    return { text, voice, missed: this.missedHomeCalls(peer) };
  }

  missedHomeCalls(peer: string): number {
    const seenAt = sharedTime(this.hub.seen.callsSeenAt(peer));
    return this.hub.callLog.entries.filter(
      call => call.peer === peer && call.time > seenAt && call.incoming && isMissedCall(call),
    ).length;
  }

  /** What was last noted of a contact's messages. */
  remembered(peer: string): HomeMessageAlert | undefined {
    return this.homeMessageAlerts.get(peer);
  }

  /** Notes what the home screen shows of an open chat, for the next start. Whether that is news: then save the record. */
  rememberHomeMessageAlerts(peer: string): boolean {
    const dialog = this.hub.dialogs.get(peer);
    if (!dialog?.initialized) return false;
    const { text, voice } = this.messageHomeAlerts(peer, dialog.messages);
    const epoch = dialog.contact.pairEpoch;
    const known = this.homeMessageAlerts.get(peer);
    const isKnown = known ? known.text === text && known.voice === voice && known.epoch === epoch : !text && !voice;
    if (isKnown) return false;
    this.remember(peer, { text, voice, epoch });
    return true;
  }

  /** Notes what is new in a chat that isn't open. */
  rememberStoredMessages({ publicKey: peer, pairEpoch: epoch }: Contact, messages: readonly ChatMessage[]): void {
    this.remember(peer, { ...this.messageHomeAlerts(peer, messages, true), epoch });
  }

  /** The user has seen what came from a contact, or from everybody. */
  dismissHomeAlerts(peer?: string): void {
    const { identity, seen } = this.hub;
    if (identity) markSocialHomeSeen(identity, peer).catch(() => {});
    seen.noteSeen(peer);
    if (peer === undefined) {
      if (this.homeMessageAlerts.size > 0) this.revision++;
      this.homeMessageAlerts.clear();
    } else this.remember(peer, { ...NONE, epoch: identity && pairEpoch(identity.publicKey, peer) });
    this.saveAndShow();
  }

  /** The list of calls is on screen: its missed calls are no news any more. */
  dismissHomeCallAlerts(): void {
    this.hub.seen.noteCallsSeen();
    this.saveAndShow();
  }

  forget(peer: string): void {
    this.recent.delete(peer);
    this.steps.delete(peer);
    if (this.homeMessageAlerts.delete(peer)) this.revision++;
  }

  /** The messages that raise no notice and don't count, by author and id with a colon between. */
  quietActivities(peer: string, messages: readonly ChatMessage[]): ReadonlySet<string> {
    const own = this.hub.identity?.publicKey;
    if (!own || !this.mayHaveSteps(peer, messages)) return NO_KEYS;
    const known = quiet.get(messages);
    if (known) return known;
    const keys = quietActivityKeys(messages.map(message => ({ message, author: message.from === 'me' ? own : peer })));
    quiet.set(messages, keys);
    return keys;
  }

  /** What a contact has sent since the user last looked, in whatever way: next to nothing of a long chat. */
  recentMessages(peer: string, messages: readonly ChatMessage[]): readonly ChatMessage[] {
    const { seen } = this.hub;
    const since = Math.min(seen.seenAt(peer), seen.readAt(peer) ?? 0);
    let recent = this.recent.get(peer);
    if (recent?.since !== since) {
      const isRecent = (message: ChatMessage) => message.from === 'peer' && receiptTime(message) > since;
      recent = { since, look: createGrownList(message => (isRecent(message) ? message : undefined)) };
      this.recent.set(peer, recent);
    }
    return recent.look(messages);
  }

  /** Nearly no chat has activities, whose texts all end with a brace. */
  private mayHaveSteps(peer: string, messages: readonly ChatMessage[]): boolean {
    const look = this.steps.get(peer) ?? createGrownList(message => (message.text.endsWith('}') ? message : undefined));
    this.steps.set(peer, look);
    return look(messages).length > 0;
  }

  /** From the open chat, or what was stored of it. Nothing of a blocked contact, or of a pairing that is over. */
  private unseenMessages(peer: string): MessageCounts {
    const { dialogs, identity, blocked } = this.hub;
    const dialog = dialogs.get(peer);
    const stored = this.homeMessageAlerts.get(peer);
    const pair = identity && pairState(identity.publicKey, peer);
    const epoch = dialog?.initialized ? dialog.contact.pairEpoch : stored?.epoch;
    const isPaired = !pair || (pair.active && pair.cleaned && pair.epoch === epoch);
    if (blocked.has(peer) || !isPaired) return NONE;
    if (dialog?.initialized) return this.messageHomeAlerts(peer, dialog.messages);
    return stored && (!dialog || dialog.contact.pairEpoch === epoch) ? stored : NONE;
  }

  /** Without a read mark no texts of an open chat count, but all of one that is read from the disk while `offline`. */
  private messageHomeAlerts(peer: string, messages: readonly ChatMessage[], offline = false): MessageCounts {
    const { seen } = this.hub;
    const marks: Marks = {
      all: seen.seenAt(peer),
      texts: seen.readAt(peer) ?? (offline ? 0 : Number.POSITIVE_INFINITY),
      voices: seen.voicesSeenAt(peer),
    };
    const now = sharedTime();
    const known = counted.get(messages);
    if (known && isSame(known.marks, marks) && known.from <= now && now < known.until) return known.counts;

    let text = 0;
    let voice = 0;
    let until = Number.POSITIVE_INFINITY;
    for (const message of this.recentMessages(peer, messages)) {
      if (!isUnseen(message, marks) || this.quietActivities(peer, messages).has(`${peer}:${message.id}`)) continue;
      const { location } = message;
      if (location && !message.forwarded && !locationWords(message.text)) {
        if (!locationVisible(location, now)) continue;
        until = Math.min(until, location.expiresAt + LOCATION_HIDE_DELAY_MS);
      }
      if (message.voice) voice++;
      else text++;
    }
    const counts = { text, voice };
    counted.set(messages, { counts, marks, from: now, until });
    return counts;
  }

  private remember(peer: string, alert: HomeMessageAlert): void {
    this.homeMessageAlerts.set(peer, alert);
    this.revision++;
  }

  private saveAndShow(): void {
    this.hub.saveLocal().catch(() => {});
    this.hub.emit();
  }
}

/** When a message came to this device, as far as that is known. */
export function receiptTime({ receivedAt, time }: ChatMessage): number {
  return receivedAt ?? time;
}

function isSame(one: Marks, other: Marks): boolean {
  return one.all === other.all && one.texts === other.texts && one.voices === other.voices;
}

/** Opening the chat, not its read mark, is what counts for files. */
function isUnseen(message: ChatMessage, { all, texts, voices }: Marks): boolean {
  const { from, deleted, readAt, voice, attachment } = message;
  if (from === 'me' || deleted || readAt) return false;
  const time = receiptTime(message);
  return time > all && (voice ? time > voices : attachment !== undefined || time > texts);
}
