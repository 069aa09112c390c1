/*
 * Turns messages and stories kept on the device into archive descriptors, using the profile's
 * keys. A message is loaded by its row's token and compared with the row's digest; then its source
 * is derived, its packet opened, and the content checked against that source. A story takes a
 * shorter path through its review record and manifest. Data that contradicts itself throws the
 * error from `incomplete`, and nothing here writes to the records.
 */
import { isHex, isIntegerWithin, isOneOf, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { digestFile } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { open, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { unwrapStory } from '@/core/crypto/story-packets';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';
import { parseSocialContent } from '@/model/letters/social-letter';
import { decodeGroupArchive } from '@/model/messages/groups/group-wire';
import type { LegacyArchiveDescriptor, LegacyArchiveSource } from '@/secure/protocol/journals/legacy-archive-records';
import {
  type LegacyRecoveryBody,
  type LegacyRecoveryRow,
  legacyRecoveryPrefix,
  parseLegacyRecoveryBody,
} from '@/secure/protocol/journals/legacy-inbox-review';
import { type ProfileRecords, recordDigest } from '@/secure/protocol/journals/profile-records';
import { parseStoryReviewRecord, storyReviewKey } from './story-review';

/**
 * The packet types that may be archived. Those in `CONTROLS` are among them, but get a summary
 * saying that they aren't carried out.
 */
const CONTENTS = ['text', 'voice', 'attachment', 'social', 'receipt', 'reaction', 'location'];
const CONTROLS = ['receipt', 'reaction', 'location'];
const LONGEST_SUMMARY = 8192;

export function incomplete(): Error {
  return new Error('Старые данные неполны или изменились. Исходная очередь не подтверждена.');
}

export function demandWhole(isSound: boolean): asserts isSound {
  if (!isSound) throw incomplete();
}

/** A message that is kept to be examined, as it came. */
export async function readKeptMessage(
  records: ProfileRecords,
  owner: string,
  row: LegacyRecoveryRow,
): Promise<{ body: LegacyRecoveryBody; source: LegacyArchiveSource }> {
  const stored = await records.get(`${legacyRecoveryPrefix(owner)}:payload:${row.token}`);
  demandWhole(stored !== undefined);
  const body = parseLegacyRecoveryBody(stored.held, owner);
  // The digest is taken over the parsed body, so a change in what the parser returns would make
  // rows stored earlier fail here.
  demandWhole((await recordDigest(body)) === row.digest);
  return { body, source: sourceOf(body) };
}

function sourceOf({ owner, scope, lane, raw }: LegacyRecoveryBody): LegacyArchiveSource {
  const { id, sender } = raw;
  demandWhole(isHex(id, 32));
  if (scope.kind === 'peer') {
    demandWhole(sender === scope.peer && raw.kind === 'message');
    // The scope is spread whole, so a pair epoch, if it has one, becomes part of the source.
    return { ...scope, id };
  }
  const { groupId, epoch } = scope;
  // The fields of the raw entry must agree with the scope it was stored under, or a message could
  // be archived under another group or epoch.
  demandWhole(raw.groupId === groupId && raw.recipient === owner && raw.recipientEpoch === epoch && isHex(sender, 64));
  return { kind: 'group', groupId, epoch, sender, id, lane };
}

/** Reads a kept message with the profile's keys, without taking it into its chat. */
export async function openKeptMessage(
  records: ProfileRecords,
  owner: string,
  row: LegacyRecoveryRow,
): Promise<LegacyArchiveDescriptor> {
  const { body, source } = await readKeptMessage(records, owner, row);
  const { raw } = body;
  // The descriptor keeps both forms: `raw` as it came, and `opened` with the packet and any parsed
  // voice. An attachment goes into `meta` and sets `parts`; without one, `parts` is 0.
  const opened = await openRaw(raw, source, records.own);
  const { packet } = opened;
  const { attachment: meta, voice } = contentOf(packet, source);
  return {
    v: 3,
    owner,
    source,
    link: { kind: 'message', token: row.token },
    raw,
    opened: { ...opened, ...(voice && { voice }) },
    summary: { type: packet.type, text: summaryOf(packet, meta), time: packet.time },
    parts: meta?.parts ?? 0,
    ...(meta && { meta }),
  };
}

async function openRaw(
  raw: UnknownRecord,
  source: LegacyArchiveSource,
  own: Identity,
): Promise<{ packet: PeerPacket; remote?: object }> {
  // The cast checks nothing at run time. Only these two fields are handed on to `open`.
  const { nonce, ciphertext } = raw as SealedBox;
  if (source.kind === 'peer') return { packet: open({ nonce, ciphertext }, own, source.peer) };
  demandWhole(source.kind === 'group');
  const { groupId, epoch, sender, lane } = source;
  // Archived group messages have their own decoder and return here, so the comparison of packet
  // and envelope below covers the live lane only. `contentOf` checks both lanes.
  if (lane === 'archive') return decodeGroupArchive(raw, own, groupId, epoch, digestFile);
  const packet = open({ nonce, ciphertext }, own, sender);
  const { data } = packet;
  // What was sealed must repeat what the envelope says. Otherwise a packet made for one group,
  // epoch or revision could be filed under another.
  demandWhole(
    packet.type === raw.kind &&
      data.groupId === groupId &&
      data.recipientEpoch === epoch &&
      data.revision === raw.revision &&
      data.senderEpoch === raw.senderEpoch &&
      isHex(data.messageId, 32),
  );
  return { packet };
}

function contentOf(
  { id, mode, time, type, data }: PeerPacket,
  source: LegacyArchiveSource,
): { attachment?: Attachment; voice?: VoiceMessage } {
  // The id inside the packet must be the one it was queued under. An attachment or voice may only
  // come with its own type or with `social`; a text packet that carries an attachment is refused,
  // so its file can't go unnoticed.
  demandWhole(
    isOneOf(type, CONTENTS) &&
      id === source.id &&
      mode === 'vps-relay' &&
      isIntegerWithin(time, 1) &&
      data.secureMedia === undefined &&
      (data.attachment === undefined || type === 'attachment' || type === 'social') &&
      (data.voice === undefined || type === 'voice' || type === 'social'),
  );
  if (type === 'attachment') return { attachment: parseAttachment(data.attachment) };
  if (type === 'voice') return { voice: parseVoice(data.voice) };
  return type === 'social' ? parseSocialContent(data) : {};
}

function summaryOf({ type, data }: PeerPacket, meta: Attachment | undefined): string {
  // Takes the first text that isn't empty: with an empty `text` and the title `Trip`, the summary
  // is `Trip`. There is no upper bound here, so a long text is chosen and then cut to 8192
  // characters instead of being passed over.
  const said = [data.text, data.title, meta?.caption].find(text => isTextWithin(text, 1, Number.POSITIVE_INFINITY));
  if (said) return (said as string).slice(0, LONGEST_SUMMARY);
  if (type === 'voice') return 'Голосовое сообщение';
  return CONTROLS.includes(type) ? 'Служебная запись — не выполняется' : 'Старое сообщение';
}

/**
 * Opens a story from its review record, stored under author and id together. There is no digest to
 * compare as there is for messages; the parser and `unwrapStory` are given the expected author and
 * id instead.
 */
export async function openKeptStory(
  records: ProfileRecords,
  owner: string,
  author: string,
  id: string,
): Promise<LegacyArchiveDescriptor> {
  const stored = await records.get(storyReviewKey(owner, `${author}:${id}`));
  demandWhole(stored !== undefined);
  const { item } = parseStoryReviewRecord(stored.held, author, id);
  const manifest = unwrapStory(item, records.own, author, id);
  const { story, meta } = manifest;
  // The times outside the seal must equal those inside it, so a story whose outer dates were
  // changed is refused.
  demandWhole(story.createdAt === item.createdAt && story.expiresAt === item.expiresAt);
  return {
    v: 3,
    owner,
    source: { kind: 'story', author, id },
    link: { kind: 'story', author, id },
    raw: item,
    opened: { manifest },
    summary: { type: 'story', text: meta.caption ?? 'Старая история', time: story.createdAt },
    parts: meta.parts,
    meta,
  };
}
