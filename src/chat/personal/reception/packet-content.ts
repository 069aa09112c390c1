/*
 * Turns the `data` of an opened packet into typed content, or throws. parsePacketContent picks the
 * parser by the packet's type and runs it inside `asContent`, so that all parsers fail by the same
 * route. Texts, recordings and files share the message options and go through
 * validateSpecialContent before they are returned. A receipt has four meanings, told apart by
 * which members its data carries.
 */
import { isExactRecord } from '@/basics/record-checks';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { parseStatusStory, type StatusStory, validateSpecialContent } from '@/core/formats/special-content';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { type ContactProfile, parseContactProfile } from '@/model/contacts/published-profile';
import { parseSocialContent, type SocialContent } from '@/model/letters/social-letter';
import { parseMessageDeletion } from '@/model/messages/deletion-marks';
import { type LocationUpdate, parseLocationUpdate } from '@/model/messages/live-location';
import { parseMessageOptions, parseTextMessage } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { parseReaction, type Reaction } from '@/model/messages/reactions';
import type { MessagePacket, MessageType } from '../transport/packet-kinds';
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

/** What each type of message says, parsed. */
type Contents = {
  text: MessageContent;
  /**
   * `recording` is the full recording, while `voice` is its metadata. Whoever stores the message
   * has to separate the two.
   */
  voice: MessageContent & { recording: VoiceMessage };
  attachment: MessageContent & Required<Pick<MessageContent, 'attachment'>>;
  social: SocialContent;
  location: LocationUpdate;
  reaction: Reaction;
  receipt: ReceiptContent;
};

/** What a packet says. Of its type and its content, one tells the other. */
export type PacketContent = { [Type in MessageType]: { type: Type; content: Contents[Type] } }[MessageType];

/**
 * The mapped type demands a parser for each message type, so a new type without one fails type
 * checking.
 */
const parsers: { readonly [Type in MessageType]: (packet: PeerPacket) => Contents[Type] } = {
  text({ data, from, to }) {
    // Both keys of the chat go along, so that the author of a quote can be checked against the two
    // sides.
    const content = parseTextMessage(data, [from, to]);
    validateSpecialContent(content, 'text');
    return content;
  },
  voice({ data }) {
    const recording = parseVoice(data.voice);
    const options = parseMessageOptions(data);
    validateSpecialContent(options, 'voice');
    // The metadata is derived from the parsed recording, not read from the raw data a second time.
    return { text: 'Голосовое сообщение', voice: parseVoiceMetadata(recording), ...options, recording };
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
};

/**
 * Reads an opened message: nothing may act on its `data` before. Members that are unknown here are passed over, for other
 * versions of the app send some.
 */
export function parsePacketContent(packet: MessagePacket): PacketContent {
  // The cast is needed because TypeScript can't see that the chosen parser matches the type of
  // this packet.
  return { type: packet.type, content: asContent(() => parsers[packet.type](packet)) } as PacketContent;
}

function parseReceiptContent({ data, id }: PeerPacket): ReceiptContent {
  if (data.messageDeletion !== undefined) {
    const { ids } = parseMessageDeletion(data.messageDeletion);
    // Here, unlike elsewhere, unknown members are not passed over: a deletion holds exactly these
    // two, and `messageId` must repeat the packet's own id.
    if (!isExactRecord(data, ['messageId', 'messageDeletion']) || data.messageId !== id) {
      throw new Error('Неверное удаление сообщений.');
    }
    return { kind: 'deletion', ids };
  }
  // Comes before the receipt check, so a story deletion needs no valid `messageId`, and a profile
  // beside it is ignored.
  if (data.storyDeletion !== undefined) return { kind: 'story-deletion', story: parseStatusStory(data.storyDeletion) };
  // Runs for a profile too, though its result is then dropped: a profile with a malformed receipt
  // around it fails.
  const receipt = parseReceipt(data, id);
  if (data.contactProfile === undefined) return { kind: 'receipt', ...receipt };
  return { kind: 'profile', profile: parseContactProfile(data.contactProfile) };
}
