import { isOneOf } from '@/basics/record-checks';
import { readPolicy } from '@/native/secure-engine/policies';
import type { SecureOutboxJob, SecurePolicy } from '@/native/secure-engine/records';
import { invalid, readId, readInteger, readKey, readList, readRecord, readText } from '../ground/fields';
import type { Request } from '../ground/server';

/** What a device puts into the log of a room. */
export type Packet = {
  readonly id: string;
  readonly message: string;
  /** The wire that this one was written in place of. */
  readonly replaces: string | undefined;
  readonly kind: SecureOutboxJob['kind'];
  readonly epoch: number;
  readonly after: number;
  readonly payload: Buffer;
  readonly metadata: string | null;
  readonly recipients: readonly { readonly account: string; readonly device: string }[];
  readonly nextPolicy: SecurePolicy | null;
  /** The place of the commit that the sender can't open, and offers this one for. */
  readonly instead: number | undefined;
  /** What a member announces of the whole room. */
  readonly announces: string | undefined;
  /** Takes somebody out who hasn't asked for it. */
  readonly removes: boolean;
};

/** Characters of a sealed message: a page of the stream must have room for it. */
export const LONGEST_PAYLOAD = 1_900_000;
const LONGEST_METADATA = 200_000;
const MOST_RECIPIENTS = 1000;
const KINDS = ['application', 'commit', 'welcome'] as const;

type Metadata = {
  lifecycle?: { action?: string };
  recovery?: { logicalId?: string; oldWireId?: string };
  instead?: unknown;
};

/** What stands beside a wire in the clear. */
function readMetadata(metadata: string | null): Metadata {
  if (metadata === null) return {};
  try {
    return readRecord(JSON.parse(Buffer.from(metadata, 'base64').toString()));
  } catch {
    throw invalid();
  }
}

export function readPacket(body: Request['body']): Packet {
  const { kind, nextPolicy } = body;
  if (!isOneOf(kind, KINDS)) throw invalid();
  const metadata = body.metadata === null ? null : readText(body.metadata, 1, LONGEST_METADATA);
  const { lifecycle, recovery, instead } = readMetadata(metadata);
  const id = readId(body.id);
  const payload = Buffer.from(readText(body.payload, 1, LONGEST_PAYLOAD), 'base64');
  if (payload.toString('base64') !== body.payload) throw invalid();
  const policy = nextPolicy === null ? null : readPolicy(nextPolicy);
  if (policy === undefined || (policy !== null) !== (kind === 'commit')) throw invalid();
  return {
    id,
    message: recovery ? readId(recovery.logicalId) : id,
    replaces: recovery && readId(recovery.oldWireId),
    kind,
    epoch: readInteger(body.epoch, 1),
    after: readInteger(body.after, 0),
    payload,
    metadata,
    recipients: readList(body.recipients, 0, MOST_RECIPIENTS, item => {
      const { account, device } = readRecord(item);
      return { account: readKey(account), device: readId(device) };
    }),
    nextPolicy: policy,
    instead: instead === undefined ? undefined : readInteger(instead, 1),
    announces: kind === 'application' ? lifecycle?.action : undefined,
    removes: kind === 'commit' && lifecycle?.action === 'remove',
  };
}
