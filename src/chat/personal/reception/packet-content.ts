import { isExactRecord, isHex, isIntegerWithin, isOneOf } from '@/basics/record-checks';
import type { PeerPacket, PeerPacketType } from '@/core/crypto/sealed-packets';
import { attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { parseStatusStory, type StatusStory, validateSpecialContent } from '@/core/formats/special-content';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';
import { type IceSignal, parseIceSignal } from '@/model/calls/ice-signal';
import { assertSessionDescription, type SessionDescription } from '@/model/calls/session-description';
import { type ContactProfile, parseContactProfile } from '@/model/contacts/published-profile';
import { parseSocialContent, type SocialContent } from '@/model/envelopes/social-letter';
import { parseMessageDeletion } from '@/model/messages/deletion-marks';
import { type LocationUpdate, parseLocationUpdate } from '@/model/messages/live-location';
import { parseMessageOptions, parseTextMessage } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { parseReaction, type Reaction } from '@/model/messages/reactions';
import { type ParsedReceipt, parseReceipt } from './receipt-records';
import { asContent } from './refused-content';

/** What a history keeps of a text, a recording or a file. */
export type MessageContent = MessageOptions & Pick<ChatMessage, 'text' | 'voice' | 'attachment'>;

/** What a packet of type "receipt" can say. */
export type ReceiptContent =
  | { kind: 'deletion'; ids: string[] }
  | { kind: 'story-deletion'; story: StatusStory }
  | { kind: 'profile'; profile: ContactProfile }
  | ({ kind: 'receipt' } & ParsedReceipt);

type SessionSignal = { session: string };

export type MediaSignal = SessionSignal & {
  sequence: number;
  microphone: 'ready' | 'muted' | 'interrupted' | 'recovering';
  background: boolean;
  camera?: 'off' | 'starting' | 'on' | 'interrupted';
};

/** What each type of packet says, parsed. */
type Contents = {
  text: MessageContent;
  voice: MessageContent & { recording: VoiceMessage };
  attachment: MessageContent & Required<Pick<MessageContent, 'attachment'>>;
  social: SocialContent;
  location: LocationUpdate;
  reaction: Reaction;
  receipt: ReceiptContent;
  offer: SessionDescription;
  answer: SessionDescription;
  ringing: SessionSignal;
  hangup: SessionSignal & { reason?: 'busy' | 'declined' | 'ended' };
  missed: SessionSignal & { video: boolean };
  media: MediaSignal;
  ice: IceSignal;
  /** Parts are read with the file that they belong to. */
  'file-part': undefined;
};

/** What a packet says. Of its type and its content, one tells the other. */
export type PacketContent = { [Type in PeerPacketType]: { type: Type; content: Contents[Type] } }[PeerPacketType];

const parsers: { readonly [Type in PeerPacketType]: (packet: PeerPacket) => Contents[Type] } = {
  text({ data, from, to }) {
    const content = parseTextMessage(data, [from, to]);
    validateSpecialContent(content, 'text');
    return content;
  },
  voice({ data }) {
    const recording = parseVoice(data.voice);
    const { mime, duration, bytes } = recording;
    const options = parseMessageOptions(data);
    validateSpecialContent(options, 'voice');
    return { text: 'Голосовое сообщение', voice: { mime, duration, bytes }, ...options, recording };
  },
  attachment({ data, from, to }) {
    const attachment = parseAttachment(data.attachment);
    const options = parseMessageOptions(data, [from, to]);
    validateSpecialContent(options, 'attachment', attachment);
    return { text: attachmentLabel(attachment), attachment, ...options };
  },
  social: ({ data }) => parseSocialContent(data),
  location: ({ data }) => parseLocationUpdate(data),
  reaction: ({ data, from, to }) => parseReaction(data, [from, to]),
  receipt: parseReceiptContent,
  offer: parseDescription,
  answer: parseDescription,
  ringing: ({ data }) => parseSession(data),
  hangup({ data }) {
    const { reason } = data;
    return { ...parseSession(data), ...(isOneOf(reason, ['busy', 'declined', 'ended'] as const) && { reason }) };
  },
  missed: ({ data }) => ({ ...parseSession(data), video: data.video === true }),
  media: parseMediaSignal,
  ice: ({ data }) => parseIceSignal(data, true),
  'file-part': () => undefined,
};

/**
 * Reads an opened packet: nothing may act on its `data` before. Members that are unknown here are passed over, for other
 * versions of the app send some.
 */
export function parsePacketContent(packet: PeerPacket): PacketContent {
  return { type: packet.type, content: asContent(() => parsers[packet.type](packet)) } as PacketContent;
}

function parseReceiptContent({ data, id }: PeerPacket): ReceiptContent {
  if (data.messageDeletion !== undefined) {
    const { ids } = parseMessageDeletion(data.messageDeletion);
    if (!isExactRecord(data, ['messageId', 'messageDeletion']) || data.messageId !== id) {
      throw new Error('Неверное удаление сообщений.');
    }
    return { kind: 'deletion', ids };
  }
  if (data.storyDeletion !== undefined) return { kind: 'story-deletion', story: parseStatusStory(data.storyDeletion) };
  const receipt = parseReceipt(data, id);
  if (data.contactProfile === undefined) return { kind: 'receipt', ...receipt };
  return { kind: 'profile', profile: parseContactProfile(data.contactProfile) };
}

function parseDescription({ data, type }: PeerPacket): SessionDescription {
  assertSessionDescription(data);
  if (data.type !== type) throw new Error('Неверное приглашение к соединению.');
  return data;
}

function parseSession({ session }: PeerPacket['data']): SessionSignal {
  if (!isHex(session, 32)) throw new Error('Неверный сигнал звонка.');
  return { session };
}

function parseMediaSignal({ data }: PeerPacket): MediaSignal {
  const { sequence, microphone, background, camera } = data;
  if (
    !isIntegerWithin(sequence, 0) ||
    !isOneOf(microphone, ['ready', 'muted', 'interrupted', 'recovering'] as const) ||
    typeof background !== 'boolean'
  ) {
    throw new Error('Неверный сигнал звонка.');
  }
  const isKnownCamera = isOneOf(camera, ['off', 'starting', 'on', 'interrupted'] as const);
  return { ...parseSession(data), sequence, microphone, background, ...(isKnownCamera && { camera }) };
}
