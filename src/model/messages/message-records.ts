import type { Attachment } from '@/core/formats/attachment';
import type { MessageStatus } from '@/core/formats/message-status';
import type { MediaDownload } from '@/core/formats/progressive-preview';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import type { SecureMedia } from '@/core/formats/secure-media';
import type { ProfileCover, StatusStory } from '@/core/formats/special-content';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { PendingLocationChange, SharedLocation } from './live-location';
import type { GroupReactions, MessageReactions } from './reactions';
import type { MediaV2History } from './streaming-video-card';

export const REPLY_TEXT_LIMIT = 500;
/** The bound of the receipt and action queues of a personal chat. Histories themselves are never cut. */
export const HISTORY_LIMIT = 2000;

export const SECURE_FAILURES = ['removed', 'closed', 'cancelled'] as const;
/** Why an own secure message can't be sent. */
export type SecureFailure = (typeof SECURE_FAILURES)[number];

/** One message of one personal history. An own and a peer message may share an id. */
export type HistoryRef = { id: string; from: 'me' | 'peer' };

/** One message as both sides of a chat name it: by its author's public key. */
export type MessageRef = { author: string; id: string };

/** An envelope that people open together. */
export type TogetherEnvelopeRef = { owner: string; id: string };

export type ReplyReference = {
  id: string;
  author: string;
  text: string;
  /** A reply to a status. */
  story?: true;
  /** A small JPEG data URL, always with `mediaKind`. */
  thumbnail?: string;
  mediaKind?: 'image' | 'video';
  /** The server's name of a message in a group. Whoever never got it is told of its deletion by that alone. */
  wireId?: string;
  /** Deleted before it came to this device. */
  deleted?: true;
};

/** What leads from an answer to the message that it quotes. */
export type QuotedRef = MessageRef & { deleted?: boolean };

/** A record of older versions, read and kept, never made. */
export type LegacyFrame = {
  v: 1;
  project: string;
  scene: 'high-five' | 'toast' | 'generations';
  creator: string;
  partner: string;
} & (
  | { kind: 'invite' | 'clip' }
  | { kind: 'result'; first: string; second: string; digest: string }
  | { kind: 'approve'; result: string; digest: string }
);

/** The optional parts that personal and group messages share. At most one of status, cover and location is there. */
export type MessageOptions = {
  /** Only on a message without any other option. */
  togetherInvite?: TogetherEnvelopeRef;
  frame?: LegacyFrame;
  statusStory?: StatusStory;
  profileCover?: ProfileCover;
  location?: SharedLocation;
  sharedContact?: { name: string; publicKey: string };
  replyTo?: ReplyReference;
  forwarded?: boolean;
};

/** What a history keeps of a voice message; the recording itself lies in the voice store. */
export type VoiceSummary = Omit<VoiceMessage, 'base64'>;

type StoredParts = MessageOptions & {
  id: string;
  text: string;
  status: MessageStatus;
  /** The first order key of every history. */
  time: number;
  from: 'me' | 'peer';
  /** A tombstone: its content is gone for good. */
  deleted?: boolean;
  readAt?: number;
  readReceiptSent?: boolean;
  attachment?: Attachment;
  voice?: VoiceSummary;
  /** Absent when the attachment is complete. */
  mediaDownload?: MediaDownload;
  /** The audience pinned for an own secure message. */
  secureCheckpoint?: SecureCheckpoint;
  /** Holds the key of the file: never in a log or an error. */
  secureMedia?: SecureMedia;
  secureFailure?: SecureFailure;
};

/** One message of a personal history. */
export type ChatMessage = StoredParts & {
  receivedAt?: number;
  mediaV2?: MediaV2History;
  /** Only the phone app can fetch this video. */
  mediaV2NativeOnly?: true;
  /** The peer's unfinished video can no longer be received. */
  mediaV2Unavailable?: true;
  mediaV2SendCancelled?: true;
  /** The live location as first sent. */
  locationInitial?: SharedLocation;
  locationPending?: PendingLocationChange;
  reactions?: MessageReactions;
  /** The secure room and the sending device, always both. */
  secureRoom?: string;
  secureSender?: string;
  /** An own secure message not yet known to be in its room. */
  securePending?: boolean;
};

/** Where a group message lies in the server's archive. `payloadKey` is a secret: never in a log or an error. */
export type GroupRemoteRef = {
  format: 1 | 2;
  seq: number;
  groupId: string;
  wireId: string;
  revision: number;
  sender: string;
  senderEpoch: string;
  recipient: string;
  recipientEpoch: string;
  encryptionRecipient?: string;
  payloadKey?: string;
  createdAt: number;
  expiresAt: number;
  file?: { bytes: number; parts: number; pending?: boolean };
  voiceDigest?: string;
};

/** One message of a group history, as one member epoch stores it. Never with an invitation, frame, status, cover or location. */
export type GroupMessage = StoredParts & {
  author: string;
  senderEpoch: string;
  authorName?: string;
  authorColorIndex?: number;
  remote?: GroupRemoteRef;
  /** The message came through the secure protocol; never with `remote`. */
  secure?: { room: string; senderDevice: string };
  groupReactions?: GroupReactions;
  recipients?: string[];
  deliveredTo?: string[];
  readBy?: string[];
  recipientEpochs?: { [member: string]: string };
  retryBlocked?: boolean;
  serverDeleted?: boolean;
  serverReadSent?: boolean;
  deliveryReceiptSent?: boolean;
  localSeenAt?: number;
};

/** A message of either kind of chat. */
export type AnyMessage = ChatMessage | GroupMessage;

/** The key of a message inside one personal history. */
export function historyKey(message: HistoryRef): string {
  return `${message.from}:${message.id}`;
}

/** The key of a message in every group history, and of a reference to it. */
export function groupMessageKey(message: MessageRef): string {
  return `${message.author}:${message.id}`;
}

/** Which message such a key names. */
export function groupMessageRef(key: string): MessageRef {
  const [author = '', id = ''] = key.split(':');
  return { author, id };
}

/** The key of a message inside its own history, whichever kind that is. */
export function keyInChat(message: HistoryRef | MessageRef): string {
  return 'author' in message ? groupMessageKey(message) : historyKey(message);
}
