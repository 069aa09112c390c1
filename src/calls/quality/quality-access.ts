import { createListeners } from '@/basics/listeners';
import { timePassed } from '@/basics/time-passed';
import type { QualityAccess, QualityCeilings, QualityLimits } from '@/net/api/records/quality-access';

type Snapshot = QualityAccess & { limits: QualityLimits };

/** The client with which the profile reaches its server. */
export type QualityServer = { getQualityAccess(signal?: AbortSignal): Promise<Snapshot> };

const GRANTED_MS = 300_000;
const REFRESH_MS = 240_000;
const PAUSE_MS = 30_000;
/** Before the server has said anything. */
const UNKNOWN_LIMITS: QualityCeilings = { audioKbps: 24, videoKbps: 250 };

/** What one server allows the profile. */
type Access = {
  readonly server: QualityServer;
  readonly end: AbortController;
  /** The newest that was heard. Its ceilings stay when the right to choose has lapsed. */
  known?: Snapshot;
  /** When the server last confirmed that right. */
  confirmedAt: number;
  asked: number;
  asking?: Promise<void> | undefined;
  lapse?: ReturnType<typeof setTimeout>;
};

const NEVER = Number.NEGATIVE_INFINITY;

const listeners = createListeners();
let access: Access | undefined;

/** Calls `listener` after every change of what is allowed. */
export const watchQualityAccess = listeners.add;

/** Whether the user may choose the quality of calls. */
export function dedicatedClient(): boolean {
  return access?.known?.dedicated === true && timePassed(access.confirmedAt) < GRANTED_MS;
}

export function effectiveCallQualityLimits(): QualityCeilings {
  const limits = access?.known?.limits;
  return limits?.[dedicatedClient() ? 'dedicated' : 'ordinary'] ?? UNKNOWN_LIMITS;
}

/** Another one, or none, once a choice would hold for another profile or server. */
export function qualityAccessScopeToken(): object | undefined {
  return access?.server;
}

/** Asks the server, unless that was done a moment ago. */
export function warmQualityAccess(server: QualityServer): void {
  if (access?.server !== server) {
    forget();
    access = { server, end: new AbortController(), confirmedAt: NEVER, asked: NEVER };
    listeners.notify();
  }
  if (timePassed(access.asked) >= PAUSE_MS) void ask(access);
}

/** Asks the server again before what it said has lapsed. */
export function maintainQualityAccess(server: QualityServer): void {
  if (access?.server !== server || timePassed(access.asked) >= REFRESH_MS) warmQualityAccess(server);
}

/** Asks the server anew, before a screen shows what the user may choose. Never fails. */
export async function refreshQualityAccess(): Promise<void> {
  if (access) await ask(access);
}

/** The profile no longer uses this server. */
export function closeQualityAccess(server: QualityServer | undefined): void {
  if (!access || access.server !== server) return;
  forget();
  listeners.notify();
}

function forget(): void {
  clearTimeout(access?.lapse);
  access?.end.abort();
  access = undefined;
}

/** Whoever asks while an answer is on its way waits for that one. */
function ask(asking: Access): Promise<void> {
  asking.asking ??= request(asking).finally(() => {
    asking.asking = undefined;
  });
  return asking.asking;
}

async function request(asking: Access): Promise<void> {
  asking.asked = Date.now();
  const snapshot = await asking.server.getQualityAccess(asking.end.signal).catch(() => undefined);
  if (access !== asking) return;
  clearTimeout(asking.lapse);
  asking.confirmedAt = NEVER;
  if (snapshot && !isOutdated(snapshot, asking.known)) {
    asking.known = snapshot;
    asking.confirmedAt = Date.now();
    if (snapshot.dedicated) asking.lapse = setTimeout(listeners.notify, GRANTED_MS);
  }
  listeners.notify();
}

/** Answers can overtake each other. */
function isOutdated(next: Snapshot, known: Snapshot | undefined): boolean {
  if (!known) return false;
  const isOlder = (one: object & { revision: number }, other: object & { revision: number }) =>
    one.revision < other.revision || (one.revision === other.revision && JSON.stringify(one) !== JSON.stringify(other));
  const { limits, ...decision } = next;
  const { limits: knownLimits, ...knownDecision } = known;
  return isOlder(decision, knownDecision) || isOlder(limits, knownLimits);
}
