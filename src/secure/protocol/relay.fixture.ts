import { decodeBase64, decodeUtf8 } from '@/core/crypto/codecs';
import type {
  QueuedOutboxJob,
  SecureAdmission,
  SecureGenesis,
  SecureKeyPackage,
  SecureLifecycleReceipt,
  SecureMember,
  SecurePolicy,
} from '@/native/secure-engine/records';

export type RelayItem = Pick<QueuedOutboxJob, 'kind' | 'metadata'> & {
  seq: number;
  payload: string;
  /** Devices, for an invitation. */
  recipients: string[];
  /** The message of a chat that it carries. */
  message?: string;
};

type RelayRoom = {
  policy: SecurePolicy;
  epoch: number;
  isClosed: boolean;
  items: RelayItem[];
  /** Behind which item the stream of each device begins, and where it ends. */
  stays: Map<string, { from: number; until: number }>;
  /** What was accepted, by device and message. */
  accepted: Map<string, number>;
};

const FOR_EVER = Number.POSITIVE_INFINITY;

/** 409: the room has moved on. 403: the device belongs to it no more. 410: it is closed. */
export class RelayRefusal extends Error {
  constructor(readonly status: number) {
    super(`The relay answers ${status}`);
  }
}

/** Keeps each secure room as one ordered log, of which it can read nothing. */
export class MemoryRelay {
  readonly rooms = new Map<string, RelayRoom>();
  /** All that ever got here, refused or not. */
  readonly wires = new Set<string>();
  readonly #packages = new Map<string, SecureKeyPackage[]>();
  readonly claimed: string[] = [];

  create({ policy, creator }: SecureGenesis): void {
    if (this.rooms.has(policy.conversation)) return;
    const stays = new Map([[creator, { from: 0, until: FOR_EVER }]]);
    const room = { policy, epoch: 1, isClosed: false, items: [], stays, accepted: new Map() };
    this.rooms.set(policy.conversation, room);
  }

  /** The place that the message got in the log, behind `after`. A repeated one keeps its first. */
  append({ device }: SecureMember, job: QueuedOutboxJob, after: number): number {
    const room = this.rooms.get(job.conversation)!;
    this.wires.add(job.wire);
    const message = job.logicalId ?? job.id;
    const known = room.accepted.get(device + message);
    if (known !== undefined) return known;
    if (!room.policy.members.some(member => member.device === device)) throw new RelayRefusal(403);
    if (room.isClosed) throw new RelayRefusal(410);
    if (after !== room.items.length || job.epoch !== room.epoch) throw new RelayRefusal(409);

    const { kind, metadata, nextPolicy } = job;
    const { lifecycle } = readMetadata(metadata);
    const recipients = job.recipients.map(recipient => recipient.device);
    const carried = kind === 'application' && !lifecycle && { message };
    const seq = room.items.push({
      seq: room.items.length + 1,
      kind,
      payload: job.wire,
      metadata,
      recipients,
      ...carried,
    });
    room.accepted.set(device + message, seq);
    for (const invited of recipients) room.stays.set(invited, { from: seq - 1, until: FOR_EVER });
    if (nextPolicy) {
      room.epoch++;
      room.policy = nextPolicy;
      for (const [member, { from, until }] of room.stays) {
        if (until === FOR_EVER && !nextPolicy.members.some(held => held.device === member)) {
          room.stays.set(member, { from, until: seq });
        }
      }
    }
    if (lifecycle?.action === 'close') room.isClosed = true;
    return seq;
  }

  /** What the device gets behind `after`, and up to where that is everything. */
  stream(conversation: string, device: string, after: number): { items: RelayItem[]; through: number } {
    const { items, stays } = this.rooms.get(conversation)!;
    const { from, until } = stays.get(device)!;
    const isForDevice = ({ seq, kind, recipients }: RelayItem) =>
      seq > Math.max(after, from) && seq <= until && (kind !== 'welcome' || recipients.includes(device));
    return { items: items.filter(isForDevice), through: Math.max(after, Math.min(items.length, until)) };
  }

  roomsOf(device: string): string[] {
    return [...this.rooms].filter(([, room]) => room.stays.has(device)).map(([id]) => id);
  }

  /** Puts something into the log that nobody has sent there. */
  forge(conversation: string, item: RelayItem): void {
    const { items } = this.rooms.get(conversation)!;
    items.push({ ...item, seq: items.length + 1, message: undefined });
  }

  publish(pool: SecureKeyPackage[]): void {
    this.#packages.set(pool[0]!.device, pool);
  }

  /** Each package is given out once. */
  claim(device: string): SecureKeyPackage {
    const free = this.#packages.get(device)!.find(entry => !this.claimed.includes(entry.id));
    if (!free) throw new RelayRefusal(404);
    this.claimed.push(free.id);
    return free;
  }
}

/** What stands beside a wire for the relay and for those who decide about it. */
export function readMetadata(metadata: string | undefined): {
  genesis?: SecureGenesis;
  admission?: SecureAdmission;
  lifecycle?: SecureLifecycleReceipt;
} {
  return metadata ? JSON.parse(decodeUtf8(decodeBase64(metadata))) : {};
}
