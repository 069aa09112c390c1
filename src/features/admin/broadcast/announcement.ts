import { isHex, isIdentifier, isRecord, isTextWithin } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { wrongReply } from '@/basics/wrong-reply';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { open, type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import type { RandomSource } from '@/platform/random';
import { assertAdminBroadcastAvailable } from './availability';

export type BroadcastFilter = {
  scope: 'all' | 'region' | 'city';
  region: string;
  city: string;
  /** It arrives in the chat with the administrator. */
  personalChats: boolean;
};

/** Whom the server would reach. `filter` and `version` go back with the message as they came. */
export type BroadcastPreview = {
  recipients: { login: string; publicKey: string }[];
  filter: BroadcastFilter;
  version: unknown;
};

/** One recipient's letter. The id is that of the message in both chats; without personal chats there is none. */
export type BroadcastDelivery = SealedBox & { recipient: string; id?: string };

export type PreparedBroadcast = Pick<BroadcastPreview, 'filter' | 'version'> & {
  id: string;
  deliveries: BroadcastDelivery[];
};

export type Announcement = { id: string; sender: string; time: number; text: string; read: false };

export const LONGEST_BROADCAST = 4000;
const PURPOSE = 'admin-announcement-v1';

export function parsePreview(value: unknown): BroadcastPreview {
  const { recipients, filter, version }: Record<string, unknown> = isRecord(value) ? value : {};
  if (!Array.isArray(recipients) || !isRecord(filter)) throw wrongReply();
  return {
    recipients: recipients.map((recipient: unknown) => {
      const { login, publicKey }: Record<string, unknown> = isRecord(recipient) ? recipient : {};
      if (!isIdentifier(publicKey, 64)) throw wrongReply();
      return { login: typeof login === 'string' ? login : '', publicKey };
    }),
    filter: filter as BroadcastFilter,
    version,
  };
}

/** Seals the text for each recipient alone. Made once, and sent again as it is when an answer was lost. */
export function prepareBroadcast(
  { recipients, filter, version }: BroadcastPreview,
  text: string,
  id: string,
  identity: Identity,
  random: RandomSource,
  time = sharedTime(),
): PreparedBroadcast {
  assertAdminBroadcastAvailable();
  if (!text.trim() || text.length > LONGEST_BROADCAST || recipients.length === 0) {
    throw new Error('Введите сообщение и выберите получателей.');
  }
  const deliveries = recipients.map(({ publicKey: to }): BroadcastDelivery => {
    const own = filter.personalChats ? { id: hex(random(16)) } : {};
    const packet: PeerPacket = {
      v: 1,
      id,
      ...own,
      from: identity.publicKey,
      to,
      mode: 'vps-relay',
      time,
      type: 'text',
      data: { purpose: PURPOSE, text: text.trim() },
    };
    return { recipient: to, ...own, ...seal(packet, identity, random) };
  });
  return { id, filter, version, deliveries };
}

/** Opens what an administrator has sent to everybody. */
export function readAnnouncement(
  item: SealedBox & { id: string; sender: string; time: number },
  identity: Identity,
): Announcement {
  const { id, sender, time } = item;
  const { data, ...packet } = open(item, identity, sender);
  const isSound =
    isHex(id, 32) &&
    packet.id === id &&
    packet.type === 'text' &&
    packet.mode === 'vps-relay' &&
    data.purpose === PURPOSE &&
    isTextWithin(data.text, 1, LONGEST_BROADCAST) &&
    data.text.trim() !== '';
  if (!isSound) throw new Error('Повреждено сообщение администрации.');
  return { id, sender, time, text: data.text as string, read: false };
}
