import { isHex, isRecord } from '@/basics/record-checks';

export type PushKind = 'call' | 'message' | 'group';

/** What the phone's service hands to a task when a push has come. Without a kind it is received like a group's. */
export type AndroidPushWake = { kind?: PushKind; session: string; expiresAt: number; workId?: string };

/** A push is worth a minute. */
export const LONGEST_PUSH_MS = 60_000;

export function validAndroidPushWake(wake: unknown, now = Date.now()): wake is AndroidPushWake {
  if (!isRecord(wake)) return false;
  const { kind, session, expiresAt } = wake;
  return (
    (kind === undefined || kind === 'call' || kind === 'message' || kind === 'group') &&
    isHex(session, 32) &&
    Number.isSafeInteger(expiresAt) &&
    now < (expiresAt as number) &&
    (expiresAt as number) <= now + LONGEST_PUSH_MS
  );
}
