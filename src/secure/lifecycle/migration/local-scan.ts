/*
 * Opens a snapshot and lists the work in it that still waits to be sent in the ordinary way. After
 * the snapshot's own form is checked, `LocalScan` reads the records first and gathers deletions,
 * stops and group pages from them; the histories come second and are judged against what was
 * gathered. All work goes through `#mark` into one set of keys, which drops cancelled work and
 * counts work told in two places once. Anything malformed stops the scan, since a skipped record
 * could hide something unsent.
 */
import {
  areDistinct,
  isExactRecord,
  isHex,
  isIntegerWithin,
  isOneOf,
  isRecord,
  type UnknownRecord,
} from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { chatHistoryKey } from '@/core/crypto/profile/stored-keys';
import { parseStatusStory } from '@/core/formats/special-content';
import { storedList } from '@/core/storage/history/group-history';
import { readLocalHistory } from '@/core/storage/history/history-envelope';
import { parseSocialLetters } from '@/model/letters/social-letter';
import { parsePersonalDeletionCommand } from '@/model/messages/deletion-marks';
import { type GroupSecureLifecycle, parseGroupSecureLifecycle } from '@/model/messages/groups/group-record';
import { type PendingLocationChange, parseLocationUpdate, parsePendingLocation } from '@/model/messages/live-location';
import { isSameRecord } from '@/secure/protocol/journals/profile-records';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { type LocalKey, readLocalKey } from './local-keys';
import { demandScan, type SecureMigrationLocalMetadata, secureMigrationScanLimits } from './local-reader';

/** What still waits to be sent in the ordinary way. */
export type SecureMigrationInspection = {
  /**
   * In the order in which they were found, without repeats.
   */
  readonly pendingKeys: readonly string[];
  readonly localOutgoing: number;
  /** Sealed envelopes that the waiting work would send. */
  readonly legacyEnvelopes: number;
  readonly activeUploads: number;
};

/**
 * More than these stops the scan with an error; nothing is cut off silently.
 */
const MOST_CONTROLS = 2000;
const MOST_FILES = 2000;
const MOST_UPLOADS = 1000;
const STATUSES = ['pending', 'queued', 'sent', 'delivered'];
/** What is stored was checked when it came: a clock that has gone back doesn't make it wrong. */
const STORED = Number.POSITIVE_INFINITY;

/**
 * Reads all of the snapshot. `cancelledKeys` name work that was moved into the archive, `terminalRooms` the groups that the secure
 * engine knows as left or closed.
 */
export function inspectSecureMigrationLocalMetadata(
  owner: string,
  identity: Identity,
  snapshot: SecureMigrationLocalMetadata,
  now = sharedTime(),
  cancelledKeys: ReadonlySet<string> = new Set(),
  terminalRooms: ReadonlyMap<string, GroupSecureLifecycle> = new Map(),
): SecureMigrationInspection {
  const { histories, records, envelopeKeys, activeUploads, scannedKeys } = snapshot;
  const { keys, histories: mostHistories } = secureMigrationScanLimits;
  // The form of the snapshot is proved before anything is decrypted. Keys must differ across
  // histories and records together, so no text can be read twice.
  demandScan(
    histories.length <= mostHistories &&
      records.length <= keys &&
      envelopeKeys.length <= keys &&
      isIntegerWithin(scannedKeys, 0, keys) &&
      isIntegerWithin(activeUploads, 0, MOST_UPLOADS) &&
      areDistinct(envelopeKeys) &&
      envelopeKeys.every(key => readLocalKey(key, owner)?.kind === 'envelope') &&
      areDistinct([...histories, ...records].map(([key]) => key)),
  );
  const scan = new LocalScan(owner, identity, now, cancelledKeys, terminalRooms);
  // Records go first, because a history can be judged only when its deletions, stops and pages are
  // known. Read the other way round, a deleted message would still count as waiting to be sent.
  scan.measure(
    records,
    'Локальная проверка превышает 32 МиБ истории и метаданных. Переход остановлен без изменения данных.',
  );
  for (const [key, text] of records) scan.readRecord(key, text);
  // Adds to the length of the records already measured: 20 MiB of records and 13 MiB of histories
  // make 33 and stop the scan, though each part alone would fit.
  scan.measure(histories, 'Локальная проверка превышает 32 МиБ истории. Переход остановлен без изменения данных.');
  for (const [key, text] of histories) scan.readHistory(key, text);

  const pendingKeys = [...scan.pending];
  return {
    pendingKeys,
    localOutgoing: pendingKeys.length,
    legacyEnvelopes: envelopeKeys.filter(key => scan.envelopes.has(key)).length,
    activeUploads,
  };
}

/** Whether nothing has changed between two looks. Nothing is opened for it. */
export function isSameSnapshot(one: SecureMigrationLocalMetadata, other: SecureMigrationLocalMetadata): boolean {
  // Sorted, so the order of the listing doesn't matter. `scannedKeys` is left out of the
  // comparison: unrelated keys may come and go between two looks.
  const namesOf = ({ envelopeKeys }: SecureMigrationLocalMetadata) => [...envelopeKeys].sort().join();
  return (
    hasSameTexts(one.histories, other.histories) &&
    hasSameTexts(one.records, other.records) &&
    namesOf(one) === namesOf(other) &&
    one.activeUploads === other.activeUploads
  );
}

/**
 * Equal length and a match for each text are enough as long as no key repeats: neither side can
 * then hold a text the other lacks.
 */
function hasSameTexts(texts: SecureMigrationLocalMetadata['records'], others: typeof texts): boolean {
  const known = new Map(others);
  return texts.length === others.length && texts.every(([key, text]) => known.get(key) === text);
}

/**
 * The kinds of key that name a message or status by its side and id.
 */
type Mark = Extract<LocalKey, { readonly from: unknown }>;

class LocalScan {
  /**
   * A set, because a mark and its message can both tell of the same work.
   */
  readonly pending = new Set<string>();
  /**
   * Names of envelopes the waiting work would use, whether or not they are stored. The final count
   * takes those that are both named here and present on the device.
   */
  readonly envelopes = new Set<string>();
  /** Deleted messages and statuses, and stopped locations, as `placeOf` names them. */
  readonly #gone = new Set<string>();
  /**
   * Kept apart from `#gone`, since a status has an id of its own beside that of the message that
   * carries it.
   */
  readonly #goneStories = new Set<string>();
  /**
   * An undefined value means that the stop is known and has nothing left to send. It still
   * overrides the message, so the test must be `has` and not `get`.
   */
  readonly #stops = new Map<string, PendingLocationChange | undefined>();
  /** Of groups, by their keys. */
  readonly #pages = new Map<string, string>();
  /**
   * Both totals run on over the whole scan and aren't reset between texts.
   */
  #length = 0;
  #messages = 0;

  constructor(
    readonly owner: string,
    readonly identity: Identity,
    readonly now: number,
    readonly cancelledKeys: ReadonlySet<string>,
    readonly terminalRooms: ReadonlyMap<string, GroupSecureLifecycle>,
  ) {}

  /**
   * Must be called for a group of texts before any of them is opened, so that too much data is
   * refused before the costly work.
   */
  measure(texts: SecureMigrationLocalMetadata['records'], tooLong: string): void {
    for (const [, text] of texts) {
      demandScan(text.length <= secureMigrationScanLimits.historyBytes);
      this.#length += text.length;
    }
    if (this.#length > secureMigrationScanLimits.totalHistoryBytes) throw new Error(tooLong);
  }

  /**
   * Cancelled work leaves out its envelope too. The envelope still counts if other work that isn't
   * cancelled names it.
   */
  #mark(key: string, envelope?: string): void {
    if (this.cancelledKeys.has(key)) return;
    this.pending.add(key);
    if (envelope !== undefined) this.envelopes.add(envelope);
  }

  readRecord(key: string, text: string): void {
    const place = readLocalKey(key, this.owner);
    if (place?.kind === 'letters') {
      this.#readLetters(key, text);
      return;
    }
    // Kept as text for now; `#readGroup` hands it over when the group's lists are put together.
    if (place?.kind === 'group-page') {
      this.#pages.set(key, text);
      return;
    }
    const record = decryptLocal(text, this.identity);
    demandScan(isRecord(record) && place !== undefined);
    if (place.kind === 'broadcast') {
      // The id inside must be the one in the key, so a record put under a wrong key stops the
      // scan.
      demandScan(record.id === place.id && record.from === 'me' && isOneOf(record.status, ['pending', 'queued']));
      this.#mark(key);
    } else {
      // Leaves only the marks, and so refuses a personal or group history that was passed among
      // the records.
      demandScan('from' in place);
      this.#readMark(key, place, record);
    }
  }

  #readLetters(key: string, text: string): void {
    for (const letter of parseSocialLetters(readLocalHistory(key, text, this.identity))) {
      const { peer, id, from, status, declinedAt, seenPending, recipientSeenAt } = letter;
      // A declined letter waits for nothing, neither for its sending nor for its sign of having
      // been seen.
      if (declinedAt) continue;
      // The envelope of a letter lies beside the chat with that peer, not under the key of the
      // letters.
      const envelope = `${chatHistoryKey(this.owner, peer)}:outbox:${id}`;
      if (from === 'me' && status === 'pending') this.#mark(`${key}:send:${peer}:${id}`, envelope);
      if (seenPending && !recipientSeenAt) this.#mark(`${key}:seen:${peer}:${id}`);
    }
  }

  /**
   * Takes a mark whose key is already understood, checks the record against it, and remembers what
   * it says for the histories read later.
   */
  #readMark(key: string, mark: Mark, record: UnknownRecord): void {
    const { kind, history, from, id } = mark;
    const place = placeOf(history, from, id);
    if (kind === 'deleted') {
      demandScan(isExactRecord(record, ['v', 'id', 'from']) && record.v === 1 && record.id === id);
      demandScan(record.from === from);
      this.#gone.add(place);
    } else if (kind === 'delete-all') {
      demandScan(from === 'me');
      // The message is gone as soon as the command exists, so its own sending no longer counts.
      // The command itself waits until all three steps are done: with `sent` and `revoked` but not
      // `cleaned`, its key is still pending.
      const { sent, revoked, cleaned } = parsePersonalDeletionCommand(record, id);
      this.#gone.add(place);
      if (!(sent && revoked && cleaned)) this.#mark(key);
    } else if (kind === 'location-stop') {
      demandScan(record.v === 1 && record.id === id && record.from === from);
      const { stop } = parseLocationUpdate({ messageId: id, stop: record.stop }, STORED);
      // Only an own stop that hasn't been sent and still has its pending change is work. Otherwise
      // the place is stored with undefined.
      const waits = from === 'me' && record.sent !== true && isRecord(record.pending);
      const change = waits ? parsePendingLocation({ ...(record.pending as object), stop }, STORED) : undefined;
      this.#stops.set(place, change);
      // The same form of key that `#readMessage` builds for a personal chat, so both ways of
      // telling name one piece of work.
      if (change) this.#mark(`${history}:location:${change.id}`, `${history}:outbox:${change.id}`);
    } else {
      this.#goneStories.add(place);
      // A status deleted on the peer's side is remembered, but leaves nothing to send.
      if (from === 'me' && this.#isUnfinished(record, id)) this.#mark(key);
    }
  }

  /** Whether the server or the viewers have yet to hear that an own status was deleted. */
  #isUnfinished({ story, sent, packetId, pendingFiles = [], envelope, securePacket }: UnknownRecord, id: string) {
    const { id: storyId, expiresAt } = parseStatusStory(story, STORED);
    demandScan(
      storyId === id &&
        isOneOf(typeof sent, ['undefined', 'boolean']) &&
        (packetId === undefined || isHex(packetId, 32)) &&
        Array.isArray(pendingFiles) &&
        pendingFiles.length <= MOST_FILES &&
        pendingFiles.every(file => isHex(file, 32)),
    );
    // Needs both the packet's id and something sealed in either form; with the id alone there is
    // nothing ready to go out.
    const isPrepared = packetId !== undefined && (envelope ?? securePacket) !== undefined;
    // Files left to remove count even after the status has expired. Without them, the deletion
    // counts only while the status runs, hasn't been told and is prepared: an expired one with a
    // packet and no files is finished.
    return pendingFiles.length > 0 || (expiresAt > this.now && !sent && isPrepared);
  }

  readHistory(key: string, text: string): void {
    const kind = readLocalKey(key, this.owner)?.kind;
    const record = readLocalHistory(key, text, this.identity);
    if (kind === 'personal') {
      // Also proves that the record is a list of sound messages, which the cast in the loop below
      // relies on. It has to run first.
      this.#readMessages(key, record, `${key}:outbox:`, message => this.#isGone(key, message));
      // Groups confirm what was read through their controls.
      for (const message of record as UnknownRecord[]) {
        const { id, from, readAt, readReceiptSent, mediaDownload } = message;
        // A message whose `mediaDownload` is set doesn't count as waiting for a receipt.
        if (from === 'peer' && readAt && !readReceiptSent && !mediaDownload) this.#mark(`${key}:read:${id}`);
      }
    } else {
      demandScan(kind === 'group' && isRecord(record));
      this.#readGroup(key, record);
    }
  }

  #readGroup(key: string, record: UnknownRecord): void {
    const { controls, secureLifecycle } = record;
    demandScan(Array.isArray(controls) && controls.length <= MOST_CONTROLS);
    // A long list may be spread over pages. They come from the texts gathered with the records, so
    // no storage is read here.
    const listOf = (name: string) => storedList(key, record, name, page => this.#pages.get(page));
    // The last two parts of a group's key are its id and the epoch: `…:<group>:<epoch>` gives the
    // prefix `group-file:<owner>:<group>:<epoch>:outbox:` for its envelopes.
    const [groupId = '', epoch] = key.split(':').slice(-2);
    const isTerminal = this.#isTerminal(groupId, secureLifecycle);
    // The controls of an ended group are still checked for their form; they just aren't counted.
    for (const control of controls) {
      demandScan(isRecord(control) && isHex(control.id, 32));
      if (!isTerminal) this.#mark(`${key}:control:${control.id}`);
    }
    // Hidden by sender and id together, so a message with the same id from somebody else stays.
    const hidden = new Set((listOf('secureHidden') as UnknownRecord[]).map(({ sender, id }) => `${sender}:${id}`));
    // An own message without an author is looked up under the owner's key.
    const isGone = ({ from, id, author }: UnknownRecord) =>
      isTerminal || (hidden.size > 0 && hidden.has(`${author ?? (from === 'me' && this.owner)}:${id}`));
    this.#readMessages(key, listOf('messages'), `group-file:${this.owner}:${groupId}:${epoch}:outbox:`, isGone);
  }

  /** Whether the engine, too, knows the group as left or closed: nothing in it waits any more. */
  #isTerminal(groupId: string, value: unknown): boolean {
    // A group without a stored lifecycle is in ordinary use, and its work counts.
    if (value === undefined) return false;
    const lifecycle = parseGroupSecureLifecycle(value);
    demandScan(lifecycle.room === secureConversationId({ kind: 'group', groupId }));
    const known = this.terminalRooms.get(lifecycle.room);
    // The history's word alone isn't enough. If it says `left` with `seq` 3 while the engine has
    // 4, or knows nothing of the room, the work still counts as waiting.
    return known !== undefined && isSameRecord(known, lifecycle);
  }

  /**
   * A message is gone by its own mark or by that of the status it carries. Asking for the size
   * first spares building a key for each message when nothing was deleted.
   */
  #isGone(history: string, { from, id, statusStory }: UnknownRecord): boolean {
    return (
      (this.#gone.size > 0 && this.#gone.has(placeOf(history, from, id))) ||
      (isRecord(statusStory) && this.#goneStories.has(placeOf(history, from, statusStory.id)))
    );
  }

  #readMessages(key: string, messages: unknown, outbox: string, isGone: (message: UnknownRecord) => boolean): void {
    demandScan(Array.isArray(messages));
    // Counted over all histories, so many middling chats reach the limit as one huge chat does.
    this.#messages += messages.length;
    demandScan(this.#messages <= secureMigrationScanLimits.messages);
    for (const message of messages) {
      demandScan(
        isRecord(message) &&
          isHex(message.id, 32) &&
          isOneOf(message.from, ['me', 'peer']) &&
          isOneOf(message.status, STATUSES) &&
          isOneOf(typeof message.deleted, ['undefined', 'boolean']),
      );
      this.#readMessage(key, message, outbox, message.deleted === true || isGone(message));
    }
  }

  /**
   * One message can tell of three separate things: its sending, the own reaction to it and a
   * change of its location. Each gets a key and envelope of its own.
   */
  #readMessage(key: string, message: UnknownRecord, outbox: string, isGone: boolean): void {
    const { id, from, status, reactions, locationPending } = message;
    // What has failed for good stays in its chat, and waits for nothing.
    const hasFailed = message.secureFailure ?? message.mediaV2SendCancelled;
    if (from === 'me' && status === 'pending' && !hasFailed && !isGone) this.#mark(`${key}:send:${id}`, outbox + id);

    const reaction = isRecord(reactions) ? reactions.me : undefined;
    if (isRecord(reaction) && reaction.pending === true && !isGone) {
      // A reaction without a proper id has no envelope to name, and its key falls back to the id
      // of the message.
      const envelope = isHex(reaction.id, 32) ? outbox + reaction.id : undefined;
      this.#mark(`${key}:reaction:${reaction.id ?? id}`, envelope);
    }

    // The mark of a stop tells more than the message.
    if (locationPending !== undefined && !this.#stops.has(placeOf(key, from, id))) {
      const change = parsePendingLocation(locationPending, STORED);
      // With the message gone, a mere change of the location no longer matters, but a stop does
      // and stays in the count.
      if (!isGone || change.stop) this.#mark(`${key}:location:${change.id}`, outbox + change.id);
    }
  }
}

/**
 * The side is part of the name, so an own message and one from the peer stay apart even if they
 * share an id. Marks and messages must both be named here, or they wouldn't find each other.
 */
function placeOf(history: string, from: unknown, id: unknown): string {
  return `${history}:${from}:${id}`;
}
