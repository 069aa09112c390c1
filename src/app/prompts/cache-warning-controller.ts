import type { TemporaryCacheUsage } from '@/core/storage/cache/temporary-cache';
import type { SharedContact } from '@/model/contacts/contact-list';
import { ServerRequestError } from '@/net/api/client/request-errors';
import {
  type CacheWarningState,
  evaluateCacheWarning,
  MOST_RECEIPTS,
  parseCacheWarningResponse,
} from './cache-warning-rules';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** Answers of a server that knows no such reports. */
const UNKNOWN = [404, 405, 501];

export type CacheWarningIo = {
  language(): string;
  /** Asked after every wait: whether the profile is still open and nothing is in the way. */
  isCurrent(): boolean;
  randomId(): string;
  load(): Promise<CacheWarningState | undefined>;
  save(state: CacheWarningState): Promise<void>;
  send(report: object, signal: AbortSignal): Promise<unknown>;
  /** Adds the support to the contacts. */
  addSupport(peer: SharedContact): Promise<unknown>;
};

/** Tells the server once when the cache of `owner` is nearly full. It works only when the usage is told, one step at a time. */
export function openCacheWarnings(owner: string, io: CacheWarningIo) {
  const end = new AbortController();
  const isCurrent = () => !end.signal.aborted && io.isCurrent();
  let latest: TemporaryCacheUsage | undefined;
  let isRunning = false;
  let state: CacheWarningState | undefined;

  const keep = async (next: CacheWarningState) => {
    state = next;
    await io.save(next);
  };
  /** Gives what is remembered of an answer. */
  const tell = async (
    current: CacheWarningState,
    { bytes, decodedBytes, limitBytes }: TemporaryCacheUsage,
  ): Promise<CacheWarningState | undefined> => {
    const { deviceId, episodeId } = current;
    const usage = { bytes, decodedBytes, limitBytes };
    const report = { v: 1, platform: 'android', deviceId, episodeId, ...usage, language: io.language() };
    const answer = parseCacheWarningResponse(await io.send(report, end.signal), owner);
    if (!isCurrent()) return undefined;
    const now = Date.now();
    if (!('peer' in answer)) {
      return { ...current, retryAt: now + Math.max(MINUTE, answer.retryAfterMs ?? 10 * MINUTE) };
    }
    await io.addSupport(answer.peer);
    const { peer, messageId, time = now } = answer;
    const { retryAt: _, ...rest } = current;
    const others = current.receipts.filter(receipt => receipt.messageId !== messageId);
    const receipts = [...others, { owner, peer: peer.publicKey, messageId, time }].slice(-MOST_RECEIPTS);
    return { ...rest, armed: false, lastSentAt: now, receipts };
  };
  const run = async () => {
    state ??= (await io.load()) ?? { v: 1, deviceId: io.randomId(), armed: true, receipts: [] };
    while (latest && isCurrent()) {
      const usage = latest;
      latest = undefined;
      const { state: evaluated, send } = evaluateCacheWarning(state, usage, Date.now(), io.randomId);
      if (evaluated !== state) await keep(evaluated);
      if (!send || !isCurrent()) continue;
      try {
        const told = await tell(evaluated, usage);
        if (told && isCurrent()) await keep(told);
      } catch (error) {
        if (!isCurrent()) return;
        const isUnknown = error instanceof ServerRequestError && UNKNOWN.includes(error.status);
        await keep({ ...evaluated, retryAt: Date.now() + (isUnknown ? DAY : MINUTE) });
      }
    }
  };
  return {
    update(usage: TemporaryCacheUsage) {
      latest = usage;
      if (isRunning || end.signal.aborted) return;
      isRunning = true;
      // Nobody waits for a warning; the next change of the cache tries again.
      run()
        .catch(() => {})
        .finally(() => {
          isRunning = false;
        });
    },
    close: () => end.abort(),
  };
}
