import { followWithin } from '@/basics/abort';
import { isHex, isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { resultWithin } from '@/basics/settles-within';
import { timePassed } from '@/basics/time-passed';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { androidRuntime } from '@/native/android-runtime';
import { serverFetch } from '@/net/route/server-route';
import { type NativeBackgroundAccess, nativeBackgroundAccess } from '../reception/background-access';
import type { PushRegistration } from '../reception/background-sync';

/** Which messages a push may announce, and how. The server goes by it while the app isn't running. */
export type AndroidPushPolicy = {
  sound: boolean;
  incomingMessages: boolean;
  language: string;
  /** Everybody who may be announced, with their own switch for sounds where they have one. */
  peers: { key: string; sound?: boolean }[];
  mutedGroups: string[];
};

/** What is wanted of the server. */
type Request = {
  readonly access: NativeBackgroundAccess;
  readonly messages: boolean;
  readonly generation: number;
  readonly revision: number;
};

/** What the server has, as far as this device knows. While it is being told, `at` is 0. */
type Registration = {
  readonly access: NativeBackgroundAccess;
  readonly installation: string;
  readonly token: string;
  at: number;
  policy: string;
  withdrawal?: Promise<unknown>;
};

type Run = { readonly generation: number; readonly end: Promise<void> };

/** The platform can take for ever to give its token. */
const LONGEST_TOKEN_MS = 8000;
const LONGEST_REQUEST_MS = 12_000;
const RETRY_MS = [60_000, 120_000, 300_000, 900_000];
const LASTS_MS = 20 * 60 * 60 * 1000;

/**
 * Keeps the server informed of how a push reaches this phone, for calls and for messages. Only the last wish counts, and
 * what it replaced half-way is taken back.
 */
export function createPushRegistration(readPolicy: () => Promise<AndroidPushPolicy>): PushRegistration {
  const attempts = createSerialQueue();
  let request: Request | undefined;
  let held: Registration | undefined;
  let running: Run | undefined;
  /** Grows with every revocation. */
  let generation = 0;
  let revisions = 0;
  /** The last request that the server knows of. */
  let completed = 0;
  let retries = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;

  const isLatest = (wanted: Request) => wanted === request && wanted.generation === generation;
  const isCurrent = async (wanted: Request) =>
    isLatest(wanted) && isSameAccess(await nativeBackgroundAccess(), wanted.access) && isLatest(wanted);

  function endRetry(): void {
    clearTimeout(retry);
    retry = undefined;
  }

  function tryLater(wanted: Request): void {
    const delay = RETRY_MS[retries++];
    if (!isLatest(wanted) || retry !== undefined || delay === undefined) return;
    const tryAgain = async () => {
      if (await isCurrent(wanted)) await sync(wanted.access, wanted.messages, true);
    };
    retry = setTimeout(() => {
      retry = undefined;
      ignoreFailure(tryAgain());
    }, delay);
  }

  async function withdraw(registration: Registration): Promise<void> {
    const areas = ['calls', 'messages'] as const;
    registration.withdrawal ??= Promise.allSettled(areas.map(area => tell(area, registration, null)));
    await registration.withdrawal;
    if (held === registration) held = undefined;
  }

  async function attempt(wanted: Request): Promise<void> {
    const runtime = androidRuntime();
    // Where nothing can be pushed there is nothing to wait for.
    if (!runtime.pushRegistration || !(await isCurrent(wanted))) return;
    const credentials = await resultWithin(runtime.pushRegistration(), LONGEST_TOKEN_MS);
    if (!(await isCurrent(wanted))) return;
    if (!credentials) return tryLater(wanted);
    if (!isPushToken(credentials)) throw new Error('Invalid push registration');
    const { installation, token } = credentials;
    const policy = wanted.messages ? await readPolicy() : null;
    const policyText = JSON.stringify(policy);
    if (!(await isCurrent(wanted))) return;

    const isSamePlace = isSameAccess(held?.access, wanted.access);
    const isKnown = isSamePlace && held?.installation === installation && held.token === token;
    if (held && isKnown && held.policy === policyText && timePassed(held.at) < LASTS_MS) {
      completed = wanted.revision;
      return;
    }
    if (held && !isSamePlace) {
      await withdraw(held);
      if (!(await isCurrent(wanted))) return;
    }

    const own: Registration = { access: wanted.access, installation, token, at: 0, policy: '' };
    held = own;
    for (const step of [
      () => tell('calls', own, token),
      () => (policy ? tell('messages', own, token, policy) : tell('messages', own, null)),
      () => runtime.setPushAutoInit?.(true),
    ]) {
      await step();
      if (!(await isCurrent(wanted))) return withdraw(own);
    }
    own.at = Date.now();
    own.policy = policyText;
    completed = wanted.revision;
    retries = 0;
    endRetry();
    ignoreFailure(runtime.setPushOnly?.(true));
  }

  /** Attempts the request, and each newer one that comes meanwhile. Fails when the last of them does. */
  async function run(own: number): Promise<void> {
    let failure: unknown;
    try {
      for (let tried: Request | undefined; request && request !== tried && request.generation === own; ) {
        tried = request;
        failure = undefined;
        try {
          await attempt(tried);
        } catch (error) {
          if (!isLatest(tried)) continue;
          if (held?.at === 0) ignoreFailure(androidRuntime().setPushOnly?.(false));
          tryLater(tried);
          failure = error;
        }
      }
    } finally {
      running = undefined;
    }
    if (failure) throw failure;
  }

  async function sync(access: NativeBackgroundAccess, messages: boolean, force = false): Promise<void> {
    const isNew =
      force ||
      !request ||
      !isSameAccess(request.access, access) ||
      request.messages !== messages ||
      request.generation !== generation;
    if (isNew) {
      request = { access, messages, generation, revision: ++revisions };
      endRetry();
    }
    const wanted = request;
    if (running && running.generation !== generation) {
      await running.end.catch(() => {});
      return wanted === request ? sync(access, messages) : undefined;
    }
    const own = generation;
    running ??= { generation: own, end: attempts.run('', () => run(own)) };
    return running.end;
  }

  async function revoke(): Promise<void> {
    generation++;
    request = undefined;
    retries = 0;
    endRetry();
    const old = held;
    held = undefined;
    const runtime = androidRuntime();
    ignoreFailure(runtime.setPushAutoInit?.(false));
    ignoreFailure(runtime.cancelPushRegistrationWork?.());
    ignoreFailure(runtime.setPushOnly?.(false));
    if (old) await attempts.run('', () => withdraw(old));
  }

  nativeProfile.watch(() => {
    if (request || held) ignoreFailure(revoke());
  });

  return {
    sync,
    revoke,
    isReady: () =>
      request !== undefined &&
      request.generation === generation &&
      request.revision === completed &&
      Boolean(held?.at) &&
      isSameAccess(held?.access, request.access),
  };
}

/** Sends the push token to the server, or with null takes it back. */
async function tell(
  area: 'calls' | 'messages',
  { access, installation }: Registration,
  token: string | null,
  policy?: AndroidPushPolicy,
): Promise<void> {
  const { controller, close } = followWithin(LONGEST_REQUEST_MS);
  try {
    const response = await serverFetch(`${access.url}/api/native/${area}/device`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${access.token}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ installation, token, environment: 'android-fcm', policy }),
      redirect: 'error',
      signal: controller.signal,
    });
    if (!response.ok) throw new Error('Push registration unavailable');
    if (token === null) return;
    const reply: unknown = await response.json();
    if (!isRecord(reply) || reply.enabled !== true) throw new Error('Push transport unavailable');
  } finally {
    close();
  }
}

function isSameAccess(one: NativeBackgroundAccess | undefined, other: NativeBackgroundAccess): boolean {
  return one !== undefined && one.owner === other.owner && one.url === other.url && one.token === other.token;
}

function isPushToken({ installation, token }: { installation: unknown; token: unknown }): boolean {
  return isHex(installation, 32) && typeof token === 'string' && /^[\w:-]{20,4096}$/.test(token);
}

function ignoreFailure(work: Promise<unknown> | undefined): void {
  work?.catch(() => {});
}
