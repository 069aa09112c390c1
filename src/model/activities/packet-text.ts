import { isExactRecord, isHex, isIdentifier } from '@/basics/record-checks';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { parseVoiceDiscussionQuote, voiceDiscussionQuote } from '@/core/formats/voice-discussion.words';
import { language, t } from '@/core/i18n/language';
import { LOCATION_TEXT } from '../messages/live-location';
import type { AnyMessage, MessageRef } from '../messages/message-records';
import { parseStaticPlace } from '../messages/place-text';
import { experimentWords, renamedTools } from './experiment/packet.words';
import { sharedToolWords } from './shared-cards/tool.words';

/**
 * The framing that all activity packets share. An activity keeps no state of its own: each step is an ordinary message
 * whose text is a readable head and a packet behind it, and every chat rebuilds its activities from its messages.
 */

/** A chat message as the activities read it: `author` is a public key, the own one for own messages. */
export type ToolEntry = { message: AnyMessage; author: string };

/** What a deleted step leaves behind: the root of its activity, quoted with the fixed text of its kind. */
export type DeletionReply = { id: string; author: string; text: string };

export type PacketKind<Packet> = {
  tag: string;
  /** A fresh packet with its members in the order in which they are written, or null for a malformed one. */
  normalize(value: unknown): Packet | null;
  /** The readable lines before the packet. They are compared character for character when a text is read. */
  head(packet: Packet): string;
  /** What `encode` throws for a malformed packet. */
  invalid: string;
  /** What `encode` throws for a text over the limit of a message; without it such a text is given back. */
  tooLong?: string;
};

/** Writes and reads the texts of one kind. Only a text that is written again exactly the same way carries a packet. */
export function createPacketText<Packet>(kind: PacketKind<Packet>): {
  encode(packet: Packet): string;
  parse(text: unknown): Packet | null;
} {
  const marker = `\n\n[RIVU:${kind.tag}:1]`;
  const render = (packet: Packet) => kind.head(packet) + marker + JSON.stringify(packet);
  return {
    encode(packet) {
      const normal = kind.normalize(packet);
      if (!normal) throw new Error(kind.invalid);
      const text = render(normal);
      if (kind.tooLong !== undefined && text.length > MESSAGE_TEXT_LIMIT) throw new Error(kind.tooLong);
      return text;
    },
    parse(text) {
      if (typeof text !== 'string' || text.length > MESSAGE_TEXT_LIMIT || !text.endsWith('}')) return null;
      // The last one: people may write the marker in the head, while JSON never holds a line break.
      const at = text.lastIndexOf(marker);
      if (at < 0) return null;
      try {
        const packet = kind.normalize(JSON.parse(text.slice(at + marker.length)));
        return packet && render(packet) === text ? packet : null;
      } catch {
        return null;
      }
    },
  };
}

const PACKET = /\n\n\[RIVU:[A-Z0-9:_-]+\]|\n\[rivu\.(?:together\.shared|photo-point)\.v\d:/;

/** A text without the packet in it, which is written for the app. */
export function withoutPacket(text: string): string {
  const said = text.split(PACKET, 1)[0]!;
  // A shared card begins with the name of its tool, in Russian for everybody.
  const tool = said !== text && Object.values(sharedToolWords).find(word => said.startsWith(`${word} · `));
  return tool ? t(tool) + said.slice(tool.length) : said;
}

/** What people read of a text: places are written for the app, too, and moments in the language of whoever asks about them. */
export function readableText(text: string): string {
  if (text === LOCATION_TEXT) return `📍 ${t('Геопозиция')}`;
  const place = parseStaticPlace(text);
  if (place) return `📍 ${place.caption || t('Место на карте')}`;
  const moment = parseVoiceDiscussionQuote(text);
  if (moment) return voiceDiscussionQuote(moment, language());
  return withoutPacket(text);
}

/** What an activity is called in its first line, in Russian and in English. Before that stand a sign and a blank at most. */
const BOTH_NAMES = /^(\P{L}{0,2})([^\n·]+) · ([^\n·]+)/u;

/** A step of a plan says what it does in words for the app. */
const STEP = new RegExp(`^(${experimentWords.action})\\n[^\\n]+`);

/** What messages without words of their own say: in Russian for everybody, as it travels and is stored. */
const WORDLESS = new Set(['Фото', 'Видео', 'Голосовое сообщение']);

/** What somebody has written in a message: nothing with a recording, nor with a photo or video that has no caption. */
export function writtenText({ text, attachment, voice }: Pick<AnyMessage, 'text' | 'attachment' | 'voice'>): string {
  return (attachment || voice) && WORDLESS.has(text) ? '' : withoutPacket(text);
}

/** What stands for a message in quotes, lists and notices: an activity has the one name there that the app calls it by. */
export function previewText(text: string): string {
  if (WORDLESS.has(text)) return t(text);
  const readable = readableText(text);
  if (!text.includes('\n\n[RIVU:')) return readable;
  return readable.replace(STEP, '$1').replace(BOTH_NAMES, (_, sign: string, russian: string, english: string) => {
    const name = renamedTools.get(russian) ?? russian;
    const translated = t(name);
    return sign + (translated === name && language() !== 'ru' ? english : translated);
  });
}

/** Whether the text of this message may hold a packet at all. Only a challenge rides on attachments. */
export function carriesPacket(message: AnyMessage, withAttachment = false): boolean {
  return !(
    message.deleted ||
    message.forwarded ||
    message.voice ||
    message.location ||
    message.sharedContact ||
    message.statusStory ||
    message.profileCover ||
    message.frame ||
    (message.attachment && !withAttachment)
  );
}

/**
 * What a message leaves when it is deleted. A tombstone keeps the reply that it has; for a live message `readStep` gives
 * the root of its activity and the message that such a step must quote, or null when it is no later step.
 */
export function packetDeletionReply(
  message: AnyMessage,
  deletionText: string,
  readStep: () => { root: MessageRef; quoted: MessageRef } | null,
): DeletionReply | undefined {
  const quote = message.replyTo;
  if (!quote) return undefined;
  if (message.deleted) {
    const kept =
      message.text === '' &&
      isExactRecord(quote, ['author', 'id', 'text']) &&
      quote.text === deletionText &&
      isMessageRef({ author: quote.author, id: quote.id });
    return kept ? { id: quote.id, author: quote.author, text: deletionText } : undefined;
  }
  const step = readStep();
  if (!step || !sameRef(quote, step.quoted)) return undefined;
  return { id: step.root.id, author: step.root.author, text: deletionText };
}

// References

/** A public key that names a person. */
export function isPersonKey(value: unknown): value is string {
  return isIdentifier(value, 64);
}

/** Message ids are not tested for zero. */
export function isMessageId(value: unknown): value is string {
  return isHex(value, 32);
}

/** Exactly `author` and `id`, in either order. Copy it with a spread: a packet is written again in the order it came in. */
export function isMessageRef(value: unknown): value is MessageRef {
  return isExactRecord(value, ['author', 'id']) && isPersonKey(value.author) && isMessageId(value.id);
}

/** Joined: engines keep a text that was added up in its pieces, and compare such texts many times slower. */
export function refKey({ author, id }: MessageRef): string {
  return [author, id].join(':');
}

/** Whether both name the same message, whatever else they hold; two absent references are the same too. */
export function sameRef(one: MessageRef | null | undefined, other: MessageRef | null | undefined): boolean {
  if (!one || !other) return !one && !other;
  return one.author === other.author && one.id === other.id;
}

export function entryKey({ author, message }: ToolEntry): string {
  return [author, message.id].join(':');
}

export function entryRef(entry: ToolEntry): MessageRef {
  return { id: entry.message.id, author: entry.author };
}

// Fields

/** The control characters that a text may hold: none, those of several lines, or these with the carriage return. */
export type AllowedControls = 'none' | 'tab-lf' | 'tab-lf-cr';

const refusedControls: Record<AllowedControls, RegExp> = {
  none: /[\u0000-\u001f\u007f]/,
  'tab-lf': /[\u0000-\u0008\u000b-\u001f\u007f]/,
  'tab-lf-cr': /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/,
};

/** A text of `shortest` to `longest` UTF-16 units without white space at its ends. */
export function isCleanText(
  value: unknown,
  shortest: number,
  longest: number,
  controls: AllowedControls = 'none',
): value is string {
  return (
    typeof value === 'string' &&
    value.length >= shortest &&
    value.length <= longest &&
    value.trim() === value &&
    !refusedControls[controls].test(value)
  );
}

/** `fewest` to `most` texts of one line, no two of them the same but for capital letters. */
export function isDistinctTexts(value: unknown, fewest: number, most: number, longest: number): value is string[] {
  return (
    Array.isArray(value) &&
    value.length >= fewest &&
    value.length <= most &&
    value.every(text => isCleanText(text, 1, longest)) &&
    new Set(value.map((text: string) => text.toLowerCase())).size === value.length
  );
}

/** 2 to `most` distinct people in ascending order of their keys. */
export function isParticipantList(value: unknown, most: number): value is string[] {
  return (
    Array.isArray(value) &&
    value.length >= 2 &&
    value.length <= most &&
    value.every((key, index) => isPersonKey(key) && (index === 0 || value[index - 1] < key))
  );
}

/** Whether the chat's members are other people than the participants. A repeated or malformed member key counts as other. */
export function membersDiffer(members: readonly { publicKey: string }[], participants: readonly string[]): boolean {
  if (members.length !== participants.length) return true;
  const keys = members.map(member => member.publicKey).sort();
  return keys.some((key, index) => key !== participants[index]);
}

// Indexes

/** Parts the entries whose key occurs once from all copies of the others, both in the order of the list. */
export function separateRepeated(entries: readonly ToolEntry[]): { single: ToolEntry[]; repeated: ToolEntry[] } {
  const seen = new Set<string>();
  const twice = new Set<string>();
  for (const entry of entries) {
    const key = entryKey(entry);
    if (seen.has(key)) twice.add(key);
    else seen.add(key);
  }
  if (!twice.size) return { single: [...entries], repeated: [] };
  const single: ToolEntry[] = [];
  const repeated: ToolEntry[] = [];
  for (const entry of entries) (twice.has(entryKey(entry)) ? repeated : single).push(entry);
  return { single, repeated };
}

export type ChainWalk<Step> = {
  taken: Step[];
  /** Two steps claim the same place: the walk stopped before them. */
  forked: boolean;
  /** `accept` refused a step: the walk stopped before it. */
  refused: boolean;
};

/**
 * Follows the steps of one chain from the one without a previous step. `link` gives the key of a step and that of the
 * step before it; `accept` is asked for each step in turn. Costs one pass over `steps`.
 */
export function followChain<Step>(
  steps: readonly Step[],
  link: (step: Step) => { key: string; previous: string | null },
  accept: (step: Step, last: Step | undefined) => boolean,
  most = Number.POSITIVE_INFINITY,
): ChainWalk<Step> {
  const after = new Map<string | null, { step: Step; key: string }[]>();
  for (const step of steps) {
    const { key, previous } = link(step);
    const claimants = after.get(previous);
    if (claimants) claimants.push({ step, key });
    else after.set(previous, [{ step, key }]);
  }
  const taken: Step[] = [];
  let last: string | null = null;
  while (taken.length < most) {
    const next = after.get(last);
    if (!next) break;
    const { step, key } = next[0]!;
    if (next.length > 1) return { taken, forked: true, refused: false };
    if (!accept(step, taken.at(-1))) return { taken, forked: false, refused: true };
    taken.push(step);
    after.delete(last);
    last = key;
  }
  return { taken, forked: false, refused: false };
}
