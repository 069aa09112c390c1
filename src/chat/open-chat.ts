import type { Attachment } from '@/core/formats/attachment';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { LoadedAttachment } from '@/core/storage/media/attachment-store';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import type { MediaMessageRef } from '@/core/storage/media/prepared-media-identity';
import type { Group } from '@/model/messages/groups/group-record';
import type { AnyMessage, MessageOptions, MessageRef } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import type { ChatTargetKey } from '@/model/messages/unsent/drafts';
import type { Departures } from './departures';
import type { GroupVideoSource } from './groups/video/streaming-send';
import type { SendLane } from './message-send-queue';
import type { ComposerSubmission, OutgoingIntent } from './outgoing-intent';
import type { LiveLocations } from './personal/changes/shared-locations';
import type { StreamingVideoRequest } from './personal/media/outgoing/streaming-video';

/** Names a message of a chat: its own record does. */
export type NamedMessage = Readonly<MediaMessageRef>;

type Saved = (id: string) => void;

/** What is known already of a message that gets its place. */
export type BegunMessage = {
  readonly id: string;
  readonly time?: number | undefined;
  /** The stays of those who were in the group: whether others who have come may have it is asked before it leaves. */
  readonly epochs?: readonly string[] | undefined;
};

/**
 * A chat that is open, with one contact or with a group: all that screens and activities need to know of it. Both engines are
 * one. Its changes are told to `useChatPart`.
 */
export type OpenChat = {
  /** Names the chat, as drafts and requests do. */
  readonly target: ChatTargetKey;
  /** Names what an activity keeps of the chat. Whoever leaves a group and comes back finds nothing of before. */
  readonly contextKey: string;
  /** The own key. */
  readonly publicKey: string;
  /** The key of the contact; nothing in a group. */
  readonly peer?: string;
  /** The record of the group, with its members; nothing with one contact. */
  readonly summary?: Group;
  readonly closed: boolean;
  /** The group, or the own part in it, has ended: all is there to be read, and nothing can be sent. */
  readonly readOnly: boolean;
  /** What waits to leave. */
  readonly departures: Pick<Departures, 'cleared'>;

  /** All that is stored, the oldest first, deleted ones too. Always replaced, never changed in place. */
  readonly messages: readonly AnyMessage[];
  /** The key of whoever wrote a message. */
  authorOf(message: NamedMessage): string;
  /** Finds one of `messages`, however many there are. */
  messageOf(ref: MessageRef): AnyMessage | undefined;

  /** Holds the place of a message that the user begins now, or has begun earlier. */
  reserveOutgoing(lane?: SendLane, begun?: BegunMessage): OutgoingIntent;
  /**
   * All three call `saved` when the message is stored: from then on it leaves, whatever becomes of this run of the app. They
   * settle with the first attempt to send it.
   */
  sendText(
    text: string,
    saved?: Saved,
    options?: MessageOptions,
    composer?: ComposerSubmission,
    place?: OutgoingIntent,
  ): Promise<void>;
  sendVoice(voice: VoiceMessage, options?: MessageOptions, saved?: Saved, place?: OutgoingIntent): Promise<void>;
  sendAttachment(
    meta: Attachment,
    bytes: Uint8Array,
    options?: MessageOptions,
    saved?: Saved,
    place?: OutgoingIntent,
  ): Promise<void>;
  /** Whether `sendStreamingVideo` works on this device, and for this contact. */
  readonly streamsVideo?: boolean;
  /** Sends a video to a contact while it is being encoded. */
  sendStreamingVideo?(request: StreamingVideoRequest): Promise<void>;
  /** The same in a group. */
  sendStreamingGroupVideo?(
    openSource: () => Promise<GroupVideoSource>,
    caption: string | undefined,
    options: MessageOptions,
    saved: () => void,
    place: OutgoingIntent,
    signal: AbortSignal,
  ): Promise<void>;

  /** The own position, shared with a contact for a while. */
  readonly locations?: Pick<LiveLocations, 'startLocation' | 'stopLocation'>;

  /** Tries again to send an own message. */
  retry(id: string): Promise<void>;
  /** Whether a text isn't in the history yet: until then nothing can refer to it. */
  stagedText(id: string): boolean;
  /** Whether an own message is being saved or sent at this moment. */
  outgoingSending(id: string): boolean;
  /** Why an own message didn't leave, in Russian; nothing while it is being sent. */
  outgoingError(id: string): string | undefined;

  /** Sets the own reaction; the same one again takes it back. */
  react(message: NamedMessage, emoji: ReactionValue): Promise<void>;
  deleteMessages(messages: readonly NamedMessage[], scope?: 'me' | 'all'): Promise<void>;
  /** The user has seen these messages of others. */
  markRead(ids: readonly string[]): Promise<void>;

  attachmentData(message: AnyMessage, signal?: AbortSignal): Promise<LoadedAttachment>;
  voiceData(message: AnyMessage, signal?: AbortSignal): Promise<VoiceMessage>;
  preparedMediaContext(
    message: AnyMessage,
  ): Promise<PreparedMediaContext | undefined> | PreparedMediaContext | undefined;
  /** The files that aren't here yet. */
  readonly incomingFiles: {
    /** Fetches one again that couldn't be had. */
    retryIncomingAttachment(id: string, author?: string): Promise<void>;
    /** Whether one can't be had any more. */
    isGone(message: AnyMessage): boolean;
  };
};
