import type { UnknownRecord } from '@/basics/record-checks';
import { decodeBase64, hex } from '@/core/crypto/codecs';
import { seal } from '@/core/crypto/sealed-packets';
import { partCount } from '@/core/formats/attachment-limits';
import { groupMessageOptions } from '@/model/messages/groups/group-messages';
import { invitedTo, type Stay } from '@/model/messages/groups/group-record';
import { createGroupWire, type GroupWireKind } from '@/model/messages/groups/group-wire';
import type { GroupMessage, MessageOptions } from '@/model/messages/message-records';
import type { LegacyWriteContext } from '@/net/api/fence/legacy-write-context';
import { assertLegacyStaging, assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import { GroupRevisedError } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import { secureActive, secureControl, stagesArchiveText } from '../conversation/secure-road';
import { assertOriginalAudience } from './audience';
import { readBlob } from './blob-space';
import type { SendingChat } from './sending-chat';
import { electWire, replaceWire, waitingWireKey, wireIdOf } from './waiting-wires';
import type {
  GroupControlKind,
  GroupPacket,
  GroupVideoReservation,
  LegacyGroupWire,
  OrdinaryWire,
} from './wire-records';

export function legacyGroupContext(chat: GroupCore): Extract<LegacyWriteContext, { kind: 'group' }> {
  const { id, members } = chat.summary;
  return { kind: 'group', groupId: id, recipients: members.map(member => member.publicKey) };
}

/** Fails for a group that has moved to the secure protocol. With `staging` no server is asked: for what is only kept yet. */
export async function assertLegacyWritable(chat: GroupCore, staging = false): Promise<void> {
  chat.assertOpen();
  const assertWrite = staging ? assertLegacyStaging : assertLegacyWrite;
  await assertWrite(chat.publicKey, legacyGroupContext(chat));
  chat.assertOpen();
}

/** What is sent for an own message: built once, and the same at every attempt. */
export async function stableWire(
  chat: SendingChat,
  message: GroupMessage,
  signal?: AbortSignal,
  reservation?: GroupVideoReservation,
): Promise<OrdinaryWire> {
  const { hub } = chat;
  const { id, time, text, attachment, voice, recipientEpochs } = message;
  await assertLegacyWritable(chat, stagesArchiveText(chat, message));
  chat.assertSending(signal);
  const options = await withQuotedWire(chat, groupMessageOptions(message));
  chat.assertSending(signal);
  const key = waitingWireKey(chat, id);
  const stored = (await readBlob(chat, key, signal)) as OrdinaryWire | undefined;
  chat.assertSending(signal);
  if (stored && (hub.protocol === 1 || stored.format === 2)) {
    groupMessageOptions(stored.data);
    return stored;
  }
  assertOriginalAudience(chat, message, stored);

  const kind = attachment ? 'attachment' : voice ? 'voice' : 'text';
  const content = attachment ? { attachment } : voice ? await voiceContent(chat, message, signal) : { text };
  chat.assertSending(signal);
  const data = { ...content, ...options };
  const wire = (await chat.packetWire(kind, id, time, data, recipientEpochs, reservation)) as OrdinaryWire;
  chat.assertSending(signal);
  if (chat.isSilentActivity(message)) wire.notify = false;
  const file = attachment ?? voice;
  if (wire.format === 2 && file) wire.file = { bytes: file.bytes, parts: partCount(file.bytes) };

  if (stored) return replaceWire(chat, stored, wire);
  const elected = await electWire(chat, wire);
  const { outgoingVideoParts: reuse } = hub;
  const isReused = reuse?.chat === chat && reuse.id === id;
  if (isReused && elected === wire && wire.format === 2) reuse.wire = wire;
  return elected;
}

export const wireOperations = {
  /** Seals a message or control for those who are in the group, or invited. `meant`, by epoch: for nobody else. */
  async packetWire(
    this: GroupCore,
    kind: GroupWireKind | GroupControlKind,
    messageId: string,
    time: number,
    data: UnknownRecord,
    meant?: GroupMessage['recipientEpochs'],
    reservation?: GroupVideoReservation,
  ): Promise<GroupPacket> {
    const { hub, epoch } = this;
    const isStaged = hub.protocol === 2 && (kind === 'text' || kind === 'receipt');
    if (await secureActive(this, isStaged)) {
      if (kind === 'receipt' || kind === 'reaction' || kind === 'delete') {
        return secureControl(this, kind, messageId, time, data);
      }
      throw new Error('Защищённое сообщение должно отправляться через новый протокол.');
    }
    if (kind === 'delete') throw new Error('Защита общего чата ещё не включена.');
    await assertLegacyWritable(this, isStaged);
    if (hub.protocol === 1) return olderWire(this, kind, messageId, time, data);
    const { id: groupId, revision } = this.summary;
    if (reservation && reservation.revision !== revision) throw new GroupRevisedError();
    const isMeant = ({ publicKey, epoch }: Stay) =>
      !meant || publicKey === this.publicKey || meant[publicKey] === epoch;
    const members = this.summary.members.filter(isMeant);
    const invited = invitedTo(this.summary).filter(isMeant);
    return createGroupWire(
      {
        groupId,
        revision,
        epoch,
        kind,
        messageId,
        time,
        data,
        members,
        invited,
        ...(reservation && { videoReservation: reservation }),
      },
      hub.identity,
      hub.random,
      hub.storage.digest,
    );
  },
};

/** Somebody may get the answer, and of what it answers only the deletion. */
async function withQuotedWire(chat: GroupCore, options: MessageOptions): Promise<MessageOptions> {
  const { replyTo } = options;
  const quoted = replyTo && chat.messageOf(replyTo);
  const wireId = quoted && (await wireIdOf(chat, quoted));
  return wireId === undefined ? options : { ...options, replyTo: { ...replyTo!, wireId } };
}

async function voiceContent(chat: SendingChat, message: GroupMessage, signal?: AbortSignal) {
  const recording = await chat.openedFiles.voiceData(message, signal);
  if (chat.hub.protocol === 1) return { voice: recording };
  const { mime, duration, bytes, base64 } = recording;
  return { voice: { mime, duration, bytes }, voiceDigest: await chat.hub.storage.digest(decodeBase64(base64)) };
}

/** The whole message sealed for each of the others, or for the one author whom a receipt answers. */
function olderWire(
  { hub, summary, publicKey, epoch: senderEpoch }: GroupCore,
  kind: GroupWireKind,
  messageId: string,
  time: number,
  data: UnknownRecord,
): LegacyGroupWire {
  const id = hex(hub.random(16));
  const { id: groupId, revision } = summary;
  const others = summary.members.filter(member => member.publicKey !== publicKey);
  const audience = kind === 'receipt' ? others.filter(member => member.publicKey === data.targetAuthor) : others;
  const deliveries = audience.map(({ publicKey: to, epoch }) => {
    const origin = { groupId, revision, messageId, senderEpoch, recipientEpoch: epoch };
    const head = { v: 1, id, from: publicKey, to, mode: 'vps-relay', time, type: kind } as const;
    return { recipient: to, epoch, ...seal({ ...head, data: { ...data, ...origin } }, hub.identity, hub.random) };
  });
  return { id, revision, senderEpoch, kind, messageId, time, data, deliveries };
}
