import { isOneOf } from '@/basics/record-checks';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { VOICE_INLINE_MAX_BYTES, type VoiceMessage } from '@/core/formats/voice-message';
import type { EnvelopeOptions } from '@/net/api/operations/envelopes';

const MESSAGE_TYPES = ['text', 'attachment', 'voice', 'social', 'location', 'receipt', 'reaction'] as const;
const CHAT_TYPES = ['text', 'attachment', 'voice'];
const BEYOND_TEXT = ['statusStory', 'profileCover', 'location', 'locationInitial', 'sharedContact', 'frame'];

export type MessageType = (typeof MESSAGE_TYPES)[number];
export type MessagePacket = PeerPacket & { type: MessageType };

/** Whether the server keeps a packet until the peer has it. Signals count for the moment only. */
export function isMessagePacket<Packet extends { type: string }>(
  packet: Packet,
): packet is Packet & { type: MessageType } {
  return isOneOf(packet.type, MESSAGE_TYPES);
}

/** Whether a text carries nothing for which a server has to be asked before it is taken in. */
export function canStagePeerText(content: { readonly [member: string]: unknown }): boolean {
  return BEYOND_TEXT.every(member => content[member] === undefined);
}

export function isStageableText({ type, data }: PeerPacket): boolean {
  return type === 'text' && canStagePeerText(data);
}

/** Tells the sender that messages were read, and nothing else. */
export function isReadReceipt({ type, data }: PeerPacket): boolean {
  return type === 'receipt' && data.status === 'read' && !data.contactProfile && !data.messageDeletion;
}

/** Whether the peer is to be told of a packet that was sent in a secure chat. */
export function isNotable({ type, data }: PeerPacket): boolean {
  return (CHAT_TYPES.includes(type) || type === 'social') && !isPublication(data);
}

export function contentTypeOf({ type, data }: PeerPacket): NonNullable<EnvelopeOptions['contentType']> {
  if (type === 'receipt' && data.contactProfile) return 'profile';
  if (type === 'attachment' || (type === 'social' && data.attachment)) return 'attachment';
  return hasRecording({ type, data }) ? 'voice' : 'text';
}

export function hasRecording({ type, data }: Pick<PeerPacket, 'type' | 'data'>): boolean {
  return type === 'voice' || (type === 'social' && Boolean(data.voice));
}

/** Whether a voice message is too long to travel inside a secure message. */
export function hasLongRecording({ type, data }: PeerPacket): boolean {
  return type === 'voice' && (data.voice as VoiceMessage).bytes > VOICE_INLINE_MAX_BYTES;
}

/** How the server is to wake the peer's phone. */
export function wakeOf({ type, data }: PeerPacket): EnvelopeOptions['wake'] {
  if (type === 'offer') return data.voice === true ? 'call' : 'message';
  const isForPeer = CHAT_TYPES.includes(type) || (type === 'social' && data.mode === 'together');
  return isForPeer && !isPublication(data) ? 'message' : undefined;
}

function isPublication({ statusStory, profileCover }: PeerPacket['data']): boolean {
  return Boolean(statusStory || profileCover);
}
