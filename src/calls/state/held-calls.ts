import { androidRuntime } from '@/native/android-runtime';
import { type CallState, liveCall } from './call-state';
import type { SystemCallHost } from './system-call-host';

/** So long the service rings, or holds a call that it didn't know. */
const RINGING_MS = 45_000;

export type HeldCalls = ReturnType<typeof createHeldCalls>;

/** The calls that the phone's service holds. */
export function createHeldCalls({ dialogs }: SystemCallHost, end: AbortSignal) {
  const runtime = androidRuntime();
  /** With whom they are, by the session. */
  const held = new Map<string, string>();
  /** Until when a call rings: what is reported again rings no longer for that. */
  const expiries = new Map<string, number>();

  const expiryOf = (session: string) => {
    const expiry = expiries.get(session) ?? Date.now() + RINGING_MS;
    expiries.set(session, expiry);
    return expiry;
  };

  const finish = async (session: string) => {
    held.delete(session);
    await runtime.finishCall(session);
  };

  /** Whether the service keeps the call that was just reported: it may have ended meanwhile. */
  const keep = async (session: string, peer: string, isWanted: (call: CallState) => boolean): Promise<boolean> => {
    const call = dialogs.get(peer)?.call;
    if (end.aborted || call?.session !== session || !isWanted(call)) {
      await finish(session);
      return false;
    }
    held.set(session, peer);
    return true;
  };

  return {
    has: (session: string) => held.has(session),
    expiryOf,
    finish,
    keep,

    /** Ends there what is no call any more. */
    async clear(): Promise<void> {
      for (const [session, peer] of held) if (dialogs.get(peer)?.call.session !== session) await finish(session);
    },

    /** The service lets go of every call. */
    close(): void {
      const live = [...dialogs.values()].filter(({ call }) => call.voice && liveCall(call));
      for (const session of new Set([...held.keys(), ...live.map(({ call }) => call.session)])) {
        finish(session).catch(() => {});
      }
    },
  };
}
