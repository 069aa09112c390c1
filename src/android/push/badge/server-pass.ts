import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { Identity } from '@/core/crypto/identity';
import { badgeInstallation } from '@/net/api/access/installation';
import type { ServerClient } from '@/net/api/client/server-client';
import { badgeDeliveries, settleBadgeDeliveries } from './delivered-list';

const MOST_REPORTED = 1000;

export type BadgeReport = {
  readonly identity: Identity;
  readonly api: ServerClient;
  /** The number by this device alone. It can change while the server is being told. */
  count(): number;
  /** The events that the server may not know of. With `isNew` it knows of none. */
  events(isNew: boolean): readonly string[];
  isRead(event: string): boolean;
  isCurrent(): boolean;
};

/** Tells the server what this device knows. Gives the last number that it was told, and its own; nothing when that no longer counts. */
export async function reportBadge(report: BadgeReport): Promise<{ told: number; count: number } | undefined> {
  const { identity, api, isCurrent } = report;
  const delivered = await badgeDeliveries(identity);
  const installation = await badgeInstallation();
  if (!isCurrent()) return undefined;
  let state = parseState(await api.notificationBadge(installation));
  let reconcileCursor: unknown = state.cursor;
  const queue = [...new Set([...delivered, ...report.events(state.revision === 0)])];
  let told = 0;
  do {
    if (!isCurrent()) return undefined;
    const known = queue.splice(0, MOST_REPORTED);
    told = report.count();
    const read = known.filter(report.isRead);
    const { revision } = state;
    state = parseState(
      await api.notificationBadge(installation, { count: told, revision, known, read, reconcileCursor }),
    );
    // The first report alone carries it.
    reconcileCursor = undefined;
    await settleBadgeDeliveries(identity, known);
  } while (queue.length > 0);
  return isCurrent() ? { told, count: state.count } : undefined;
}

function parseState(reply: unknown): { revision: number; count: number; cursor: unknown } {
  if (!isRecord(reply) || !isIntegerWithin(reply.revision, 0) || !isIntegerWithin(reply.count, 0)) {
    throw wrongReply();
  }
  const { revision, count, cursor } = reply;
  return { revision, count, cursor };
}
