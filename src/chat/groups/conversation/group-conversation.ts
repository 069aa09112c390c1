import { createSerialQueue } from '@/basics/serial-queue';
import { sharedTime } from '@/basics/shared-time';
import type { Identity } from '@/core/crypto/identity';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { compareGroupMessages } from '@/model/messages/groups/group-messages';
import { type Group, isGroupActive } from '@/model/messages/groups/group-record';
import { type GroupMessage, groupMessageKey, type MessageRef } from '@/model/messages/message-records';
import { PendingReactions, type ReactionValue } from '@/model/messages/reactions';
import type { ChatTargetKey } from '@/model/messages/unsent/drafts';
import type { SecureChatTarget } from '@/secure/protocol/chat/target';
import { Departures } from '../../departures';
import type { SealedPartReader } from '../../media/transfer/part-exchange';
import type { SendLane } from '../../message-send-queue';
import type { BegunMessage, NamedMessage, OpenChat } from '../../open-chat';
import type { OutgoingIntent } from '../../outgoing-intent';
import { react } from '../changes/reactions';
import { GroupReads } from '../changes/reads';
import { WaitingChanges } from '../changes/waiting-changes';
import { GroupDeletions } from '../deletion/delete-and-clear';
import { DeletionLog } from '../deletion/deletion-log';
import { RemovedFiles } from '../deletion/removed-files';
import { IncomingFiles } from '../files/incoming-files';
import { type GroupFile, OpenedFiles } from '../files/opened-files';
import { preparedMediaContext } from '../files/prepared-files';
import { type GroupShareJob, importSystemShare } from '../files/share-import';
import type { GroupHub } from '../hub/group-hub';
import { GroupArchive } from '../receiving/archive';
import { GroupInbox } from '../receiving/inbox';
import { BegunFiles } from '../sending/begun-files';
import { GroupOutbox } from '../sending/outbox';
import { OutgoingPlaces } from '../sending/outgoing-places';
import { sendAttachment, sendText, sendVoice } from '../sending/send-message';
import { SentWires } from '../sending/sent-wires';
import { UnsavedTexts } from '../sending/unsaved-texts';
import { isStillWaiting, reasonOf } from '../sending/waiting-messages';
import { wireOperations } from '../sending/wire';
import { sendStreamingGroupVideo } from '../video/streaming-send';
import { historyChangeOperations } from './history-change';
import type { GroupControl, GroupHistoryRecord } from './history-record';
import { lifecycleOperations } from './lifecycle';
import { loadingOperations } from './loading';
import { membershipKeys } from './membership-keys';
import type { KnownHistory } from './stored-history';
import { type ActivitySnapshot, type UnreadSnapshot, unreadOperations } from './unread';
import { type GroupWorkIndex, workIndexOperations } from './work-index';

/**
 * The engine of one group chat, for one membership of the open profile: who leaves and comes back gets a new one. The hub
 * makes it and gives it each new record of the group.
 */
export class GroupConversation implements OpenChat {
  readonly target: ChatTargetKey;
  readonly historyKey: string;
  readonly blobPrefix: string;
  /** How the chat names itself to the secure protocol. */
  readonly secureTarget: SecureChatTarget;
  /** The profile as it was when the chat was opened: work on files ends when the hub has another one. */
  readonly mediaIdentity: Identity;
  /** Ends the registration for messages of the secure protocol. */
  unregisterSecure?: (() => void) | undefined;

  closed = false;
  private said = { text: '', time: 0 };
  /** On it the history changes, one operation after the other. */
  readonly operations = createSerialQueue();
  /** The chat is on screen. */
  visible = false;

  /** What is known to be stored; nothing until it was read. Every change goes through `change`. */
  stored?: KnownHistory | undefined;
  /** The record that is shown. */
  applied?: GroupHistoryRecord | undefined;
  /** Why the stored history can't be read. */
  damage?: string | undefined;
  /** The stored record, as far as it belongs to this membership. Always replaced, never changed in place. */
  messages: readonly GroupMessage[] = [];
  controls: readonly GroupControl[] = [];
  /** By author and id: the files that the user removed from this device. */
  removedMediaKeys: ReadonlySet<string> = new Set();

  readonly reactionPreview = new PendingReactions<GroupMessage>(groupMessageKey, (message, reaction) => ({
    ...message,
    groupReactions: { ...message.groupReactions, [this.publicKey]: reaction },
  }));

  readonly departures = new Departures<GroupMessage>(this, {
    compare: compareGroupMessages,
    isWaiting: id => isStillWaiting(this, id),
    reasonOf: (id, failure) => reasonOf(this, id, failure),
    changed: () => {
      if (!this.closed) this.hub.emit();
    },
    flush: () => this.outbox.flushOutbox(),
  });
  readonly outbox: GroupOutbox = new GroupOutbox(this);
  readonly sentWires = new SentWires(this);
  readonly begunFiles = new BegunFiles(this);
  readonly places = new OutgoingPlaces(this, this.departures, this.outbox, this.begunFiles);
  readonly unsavedTexts = new UnsavedTexts(this, this.departures, this.places, this.outbox);

  readonly mediaController = new AbortController();

  readonly openedFiles = new OpenedFiles(this);
  readonly waitingChanges = new WaitingChanges(this);
  readonly reads = new GroupReads(this, this.waitingChanges);
  readonly incomingFiles = new IncomingFiles(this, this.openedFiles, this.reads, this.waitingChanges);
  readonly deletionLog = new DeletionLog(this);
  readonly archive = new GroupArchive(this, this.reads, this.deletionLog);
  readonly inbox = new GroupInbox(this, this.archive, this.incomingFiles);
  readonly deletions = new GroupDeletions(
    this,
    this.departures,
    this.unsavedTexts,
    this.outbox,
    this.waitingChanges,
    this.deletionLog,
  );
  readonly removedFiles = new RemovedFiles(this);

  /** The last answers, as long as they hold. */
  workIndex?: GroupWorkIndex;
  activity?: ActivitySnapshot;
  counted?: UnreadSnapshot;

  // Operations that lie in the files of their areas, each written with `this: GroupConversation`.
  readonly assertOpen = historyChangeOperations.assertOpen;
  readonly assertSending = historyChangeOperations.assertSending;
  readonly assertMediaProfile = historyChangeOperations.assertMediaProfile;
  readonly serial = historyChangeOperations.serial;
  readonly change = historyChangeOperations.change;
  readonly commit = historyChangeOperations.commit;
  readonly applyLocal = historyChangeOperations.applyLocal;
  readonly load = loadingOperations.load;
  readonly storedRecord = loadingOperations.storedRecord;
  readonly attachSecure = lifecycleOperations.attachSecure;
  readonly detachSecure = lifecycleOperations.detachSecure;
  readonly reconcileLifecycle = lifecycleOperations.reconcileLifecycle;
  readonly setVisible = lifecycleOperations.setVisible;
  readonly flush = lifecycleOperations.flush;
  readonly setMuted = lifecycleOperations.setMuted;
  readonly prepareProtection = lifecycleOperations.prepareProtection;
  readonly isTalk = unreadOperations.isTalk;
  readonly isSilentActivity = unreadOperations.isSilentActivity;
  readonly countUnread = unreadOperations.countUnread;
  readonly pendingWork = workIndexOperations.pendingWork;
  readonly packetWire = wireOperations.packetWire;

  constructor(
    readonly hub: GroupHub,
    public summary: Group,
    readonly epoch: string,
  ) {
    const { publicKey, secretKey, historyKey } = hub.identity;
    const keys = membershipKeys(publicKey, summary.id, epoch);
    this.target = `group:${summary.id}`;
    this.historyKey = keys.history;
    this.blobPrefix = keys.blobs;
    this.mediaIdentity = { publicKey, secretKey, historyKey };
    this.secureTarget = { kind: 'group', groupId: summary.id };
    this.attachSecure();
  }

  /** What went wrong last. */
  get error(): string {
    return this.said.text;
  }

  say(text: string): void {
    this.said = { text, time: sharedTime() };
  }

  /** All is well again, if nothing else has gone wrong since. */
  takeBack(text: string | undefined): void {
    if (this.error === text) this.say('');
  }

  /** A message has left: whoever wrote it has read what had gone wrong before. The rest may be news to them. */
  takeBackUntil(time: number): void {
    if (this.said.time <= time) this.say('');
  }

  get publicKey(): string {
    return this.hub.publicKey;
  }

  get contextKey(): string {
    return `${this.summary.id}:${this.epoch}`;
  }

  authorOf({ author = this.publicKey }: NamedMessage): string {
    return author;
  }

  messageOf(ref: MessageRef): GroupMessage | undefined {
    return findGroupMessage(this.messages, ref);
  }

  /** Nothing can be sent: the group or the own part in it has ended, or is about to. */
  get readOnly(): boolean {
    return !isGroupActive(this.summary);
  }

  get muted(): boolean {
    return this.applied?.muted ?? false;
  }

  reserveOutgoing(lane: SendLane = 'media', begun: Partial<BegunMessage> = {}): OutgoingIntent {
    return this.places.reserve(lane, begun);
  }

  sendText(...message: Parameters<OpenChat['sendText']>): Promise<void> {
    return sendText(this, ...message);
  }

  sendVoice(...message: Parameters<OpenChat['sendVoice']>): Promise<void> {
    return sendVoice(this, ...message);
  }

  sendAttachment(...message: Parameters<OpenChat['sendAttachment']>): Promise<void> {
    return sendAttachment(this, ...message);
  }

  sendStreamingGroupVideo(...video: Parameters<NonNullable<OpenChat['sendStreamingGroupVideo']>>): Promise<void> {
    return sendStreamingGroupVideo(this, ...video);
  }

  /** Takes over what another app has shared into the group. */
  importSystemShare(job: GroupShareJob, bytes: Uint8Array | undefined, readPart: SealedPartReader): Promise<void> {
    return importSystemShare(this, job, bytes, readPart);
  }

  /** Tries again to send an own message. */
  retry(id: string): Promise<void> {
    return this.outbox.retry(id);
  }

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOnAfterOutage(): void {
    this.departures.goOn();
    this.incomingFiles.goOn();
  }

  deleteMessages(messages: readonly NamedMessage[], scope?: 'me' | 'all'): Promise<void> {
    return this.deletions.delete(messages, scope);
  }

  react(message: NamedMessage, emoji: ReactionValue): Promise<void> {
    return react(this, message, emoji);
  }

  markRead(ids: readonly string[]): Promise<void> {
    return this.reads.markRead(ids);
  }

  get unread(): number {
    return this.countUnread();
  }

  attachmentData(message: GroupMessage, signal?: AbortSignal): Promise<GroupFile> {
    return this.openedFiles.attachmentData(message, signal);
  }

  voiceData(message: GroupMessage, signal?: AbortSignal): Promise<VoiceMessage> {
    return this.openedFiles.voiceData(message, signal);
  }

  preparedMediaContext(message: GroupMessage): Promise<PreparedMediaContext | undefined> {
    return preparedMediaContext(this, message);
  }

  /** What the chat shows: the same list as long as nothing changes. */
  get presentedMessages(): readonly GroupMessage[] {
    return this.reactionPreview.rows(this.departures.texts.rows(this.messages));
  }

  stagedText(id: string): boolean {
    return this.departures.isStaged(id);
  }

  outgoingSending(id: string): boolean {
    return this.departures.isSending(id);
  }

  outgoingError(id: string): string | undefined {
    return this.departures.errorOf(id);
  }

  /** For good: what runs fails at its next step. What is stored stays. */
  close(): void {
    if (this.closed) return;
    if (this.hub.outgoingVideoParts?.chat === this) this.hub.outgoingVideoParts = undefined;
    // First: each message that gives up its place looks for another one to send.
    this.closed = true;
    this.departures.close();
    this.detachSecure();
    this.stopWakes();
    this.mediaController.abort();
    this.incomingFiles.pausePendingMedia();
    this.openedFiles.close();
  }

  stopWakes(): void {
    this.outbox.pause();
    this.waitingChanges.stop();
  }
}
