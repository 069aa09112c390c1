import { createSerialQueue } from '@/basics/serial-queue';
import type { Identity } from '@/core/crypto/identity';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import type { VoiceMessage } from '@/core/formats/voice-message';
import { pairEpoch } from '@/core/storage/history/pair-state';
import type { LoadedAttachment } from '@/core/storage/media/attachment-store';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import { loadVoice } from '@/core/storage/media/voice-store';
import { compareChatMessages, findMessage } from '@/model/messages/history-merge';
import { ChatHistory } from '@/model/messages/local/chat-history';
import type { ChatMessage, HistoryRef, MessageRef } from '@/model/messages/message-records';
import type { ChatTargetKey } from '@/model/messages/unsent/drafts';
import { assertActionAllowed } from '@/net/api/access/allowed-actions';
import type { ServerClient } from '@/net/api/client/server-client';
import type { SecureChatTarget } from '@/secure/protocol/chat/target';
import { Departures } from '../../departures';
import type { SealedPartReader } from '../../media/transfer/part-exchange';
import type { SendLane } from '../../message-send-queue';
import type { BegunMessage, NamedMessage, OpenChat } from '../../open-chat';
import type { OutgoingIntent } from '../../outgoing-intent';
import { ConversationCalls } from '../calls/conversation-calls';
import { deleteMessages } from '../changes/delete-messages';
import { DeletedMessages } from '../changes/deleted-messages';
import { ConversationDeletions } from '../changes/deletions';
import { locationStopMarks } from '../changes/location-stop-marks';
import { Publications } from '../changes/publications';
import { OwnReactions } from '../changes/reactions';
import { ConversationReads } from '../changes/reads';
import { LiveLocations } from '../changes/shared-locations';
import { storyDeletionMarks } from '../changes/story-deletion-marks';
import { IncomingFiles } from '../media/incoming/incoming-files';
import { IncomingVideos } from '../media/incoming/incoming-videos';
import { attachmentData, mediaV2Resource, preparedMediaContext, type VideoResource } from '../media/opened-files';
import { OutgoingVideos } from '../media/outgoing/outgoing-videos';
import { sendAttachment } from '../media/outgoing/send-attachment';
import { importSystemShare, type PersonalShareJob } from '../media/outgoing/share-import';
import { type StreamingVideoRequest, sendStreamingVideo } from '../media/outgoing/streaming-video';
import { DeliveryReceipts } from '../reception/delivery-receipts';
import { ConversationInbox } from '../reception/inbox';
import { receivePacket } from '../reception/receive-packet';
import { SecureFiles } from '../reception/secure-files';
import { Outbox } from '../sending/outbox';
import { OutgoingLetters } from '../sending/outgoing-letters';
import { OutgoingPlaces } from '../sending/outgoing-places';
import { sendText } from '../sending/send-text';
import { sendVoice } from '../sending/send-voice';
import { UnsavedTexts } from '../sending/unsaved-texts';
import { profileAnnouncer } from '../transport/profile-announcement';
import { transmitOperations } from '../transport/transmit';
import { historyChangeOperations } from './history-change';
import type { ConversationHooks } from './hooks';
import { lifecycleOperations } from './lifecycle';
import { loadingOperations } from './loading';
import { VisibleHistory } from './visible-history';
import type { ConversationWorkIndex } from './work-index';
import { awaitsOrdinarySending, workIndexOperations } from './work-index';

/** The engine of one personal chat: one open profile and one contact. Screens and the `Messenger` call it; it knows neither. */
export class Conversation implements OpenChat {
  readonly target: ChatTargetKey;
  readonly readOnly = false;
  /** Where the history lies; what belongs to it has keys that begin with this one. */
  readonly historyKey: string;
  readonly historyIdentityKey: string;
  /** The pairing in which the chat was opened. It never changes: after a new pairing a new conversation serves the chat. */
  readonly pairGeneration: string | undefined;
  /** How the chat names itself to the secure protocol. */
  readonly secureTarget: SecureChatTarget;

  /** Always replaced, never changed in place. */
  messages: readonly ChatMessage[] = [];
  private readonly visible = new VisibleHistory();
  /** What is stored; every change goes through `commit`. */
  readonly history: ChatHistory;
  workIndex?: ConversationWorkIndex;

  /** Set while the chat is connected. */
  server?: ServerClient;
  closed = false;
  /** On it the history changes, one change after the other. */
  readonly operations = createSerialQueue();
  /** Fires when the chat closes. */
  readonly historyAbort = new AbortController();
  /** Ends the registration for messages of the secure protocol. */
  unregisterSecure?: (() => void) | undefined;

  readonly departures = new Departures<ChatMessage>(this, {
    compare: compareChatMessages,
    isWaiting: id => {
      const message = findMessage(this.messages, { id, from: 'me' });
      return message !== undefined && awaitsOrdinarySending(message);
    },
    changed: () => this.publishMessages(),
    flush: () => this.outbox.flushOutbox(),
  });
  readonly outbox: Outbox = new Outbox(this);
  readonly places = new OutgoingPlaces(this, this.departures, this.outbox);
  readonly unsavedTexts = new UnsavedTexts(this, this.departures, this.places, this.outbox);

  readonly calls = new ConversationCalls(this);
  readonly reads = new ConversationReads(this);
  readonly reactions = new OwnReactions(this);
  readonly receipts = new DeliveryReceipts(this, this.reads);
  readonly inbox = new ConversationInbox(this, this.calls, this.receipts, (packet, options) =>
    receivePacket(this, packet, options),
  );
  readonly secureFiles = new SecureFiles(this, this.receipts);
  readonly incomingFiles = new IncomingFiles(this, this.receipts, card => {
    if (card.secureMedia && !card.deleted) return this.secureFiles.finishSecureAttachment(card);
    return card.mediaV2 && this.incomingVideos.retry(card.id);
  });
  readonly incomingVideos = new IncomingVideos(this, this.receipts);
  readonly outgoingVideos = new OutgoingVideos(this);
  readonly locations = new LiveLocations(this);
  readonly letters = new OutgoingLetters(this);
  readonly publications = new Publications(this);
  readonly deletedMessages = new DeletedMessages();
  readonly deletions = new ConversationDeletions(this, this.departures);
  readonly announceProfile = profileAnnouncer(this);

  // Operations that lie in the files of their areas, each written with `this: Conversation`.
  readonly pendingWork = workIndexOperations.pendingWork;
  readonly load = loadingOperations.load;
  readonly serial = historyChangeOperations.serial;
  readonly assertOpen = historyChangeOperations.assertOpen;
  readonly assertSending = historyChangeOperations.assertSending;
  readonly historySignal = historyChangeOperations.historySignal;
  readonly commit = historyChangeOperations.commit;
  readonly syncImportedHistory = historyChangeOperations.syncImportedHistory;
  readonly changeMessage = historyChangeOperations.changeMessage;
  readonly connectServer = lifecycleOperations.connectServer;
  readonly flush = lifecycleOperations.flush;
  readonly goOnAfterOutage = lifecycleOperations.goOnAfterOutage;
  readonly prepareProtection = lifecycleOperations.prepareProtection;
  readonly importCode = lifecycleOperations.importCode;
  readonly packet = transmitOperations.packet;
  readonly transmit = transmitOperations.transmit;

  constructor(
    readonly identity: Identity,
    readonly peer: string,
    readonly mode: ConnectionMode,
    readonly hooks: ConversationHooks,
  ) {
    assertActionAllowed(mode, 'server-queue');
    this.historyKey = `roda.history.v1:${identity.publicKey}:${peer}:${mode}`;
    this.historyIdentityKey = identity.historyKey;
    this.target = `personal:${peer}`;
    this.pairGeneration = pairEpoch(identity.publicKey, peer);
    const { pairGeneration: epoch } = this;
    this.secureTarget = { kind: 'peer', peer, ...(epoch && { epoch }) };
    const marks = [
      storyDeletionMarks(this.historyKey),
      locationStopMarks(this.historyKey, identity),
      this.deletedMessages,
    ];
    this.history = new ChatHistory(this.historyKey, identity, marks, this.historyAbort.signal);
  }

  get streamsVideo(): boolean {
    return this.hooks.mediaV2()?.canSend === true;
  }

  get publicKey(): string {
    return this.identity.publicKey;
  }

  get contextKey(): string {
    return this.peer;
  }

  authorOf({ from }: NamedMessage): string {
    return from === 'me' ? this.publicKey : this.peer;
  }

  deleteMessages(messages: readonly HistoryRef[], scope?: 'me' | 'all'): Promise<void> {
    return deleteMessages(this, messages, scope);
  }

  react(message: HistoryRef, emoji: string): Promise<void> {
    return this.reactions.react(message, emoji);
  }

  markRead(ids: readonly string[]): Promise<void> {
    return this.reads.markRead(ids);
  }

  attachmentData(message: ChatMessage, signal?: AbortSignal): Promise<LoadedAttachment> {
    return attachmentData(this, message, signal);
  }

  mediaV2Resource(message: HistoryRef, signal?: AbortSignal): Promise<VideoResource> {
    return mediaV2Resource(this, message, signal);
  }

  voiceData({ id, from, voice }: ChatMessage, signal?: AbortSignal): Promise<VoiceMessage> {
    return loadVoice(this.identity, this.peer, from, id, signal, voice);
  }

  preparedMediaContext(message: ChatMessage): PreparedMediaContext {
    return preparedMediaContext(this, message);
  }

  messageOf({ id, author }: MessageRef): ChatMessage | undefined {
    const found = findMessage(this.messages, { id, from: author === this.publicKey ? 'me' : 'peer' });
    return found && this.authorOf(found) === author ? found : undefined;
  }

  /** Shows the present messages, with what isn't stored yet laid over them. */
  publishMessages(): void {
    if (this.closed) return;
    const stored = this.visible.of(this.messages);
    this.hooks.messages(this.reactions.show(this.departures.texts.rows(stored)));
  }

  reserveOutgoing(lane: SendLane = 'media', begun?: Partial<BegunMessage>): OutgoingIntent {
    return this.places.reserveOutgoingLane(lane, begun);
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

  sendStreamingVideo(request: StreamingVideoRequest): Promise<void> {
    return sendStreamingVideo(this, request);
  }

  /** Takes over what another app has shared into the chat. */
  importSystemShare(job: PersonalShareJob, bytes: Uint8Array | undefined, readPart: SealedPartReader): Promise<void> {
    return importSystemShare(this, job, bytes, readPart);
  }

  /** Sends an own message that waits, or joins the attempt that is running. */
  retry(id: string): Promise<void> {
    return this.outbox.retry(id);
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

  /** For good: what runs fails, and nothing is shown any more. */
  close(): void {
    if (this.closed) return;
    this.unregisterSecure?.();
    this.unregisterSecure = undefined;
    // First: each message that gives up its place looks for another one to send.
    this.closed = true;
    this.departures.close();
    this.outgoingVideos.close();
    this.incomingVideos.close();
    this.historyAbort.abort();
    this.history.close();
    this.server?.close();
    this.calls.disconnect();
  }

  /** Closes, and resolves when nothing of the chat is written any more. */
  async closeAndWait(): Promise<void> {
    const videos = [
      ...[...this.incomingVideos.mediaV2Receives.values()].map(({ work }) => work),
      this.outgoingVideos.idle(),
    ];
    this.close();
    await Promise.all([this.operations.idle(''), ...videos]);
  }
}
