import { syncAndroidBackground } from '@/android/reception/background-sync';
import { registerNativeReceptionWork } from '@/android/reception/reception-work';
import { hasSameMembers } from '@/basics/same-members';
import { nativeCallOperation } from '@/native/android-audio';
import { androidRuntime } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { CALL_ENDED } from './call-ends';
import { liveCall } from './call-state';
import { createHeldCalls } from './held-calls';
import { callActions } from './system-call-actions';
import type { SystemCallHost } from './system-call-host';
import { callReports } from './system-call-reports';
import { createRuns } from './system-call-runs';

/** So often the service is compared with the calls, whatever else happens: also with how they are to ring. */
const SYNC_EVERY = 3000;
/** So long the service holds an own call that nobody speaks of any more. */
const OUTGOING_MS = 75_000;
const NO_SERVICE = 'Не удалось запустить службу звонков. Повторите попытку.';

/** The phone's own service for calls, as the messenger sees it. */
export type SystemCalls = {
  /** Whoever answers takes a ringing call at the server: until then it is held for no device. */
  readonly reserveOnAnswer: boolean;
  /** Reports an own call, unless it has ended meanwhile. Fails with a text for the user. */
  begin(session: string, peer: string, name: string, video: boolean): Promise<void>;
  /** Brings the service in line with the calls of the messenger, if anything of them has changed. */
  sync(): void;
  /** Asks the server anew how the calls stand. */
  check(): void;
  close(): void;
};

/** A call that the phone's call service has ended by itself. */
export type NativeCallTerminal = {
  /** The profile, and the run of the app, whose call it was. */
  readonly owner: string;
  readonly instance: string;
  readonly session: string;
  readonly peer: string;
  /** As "ended" or "declined". */
  readonly terminalReason: string;
  readonly incoming?: boolean;
  readonly video?: boolean;
};

/** Keeps the phone's service in line with the calls of `host`, and does what the user asks for on its notices and screen. */
export function systemCalls(host: SystemCallHost): SystemCalls {
  const runtime = androidRuntime();
  const end = new AbortController();
  const work = createRuns(end.signal);
  const held = createHeldCalls(host, end.signal);
  const compare = work.repeating(callReports(host, end.signal, work, held));
  const act = work.repeating(callActions(host, end.signal, work, held, compare));
  const sync = () => {
    compare();
    act();
  };

  let seen = {};
  /** The messenger changes with every message and everybody who comes online, its calls hardly ever. */
  const syncChanged = () => {
    const { active } = host.calls;
    const dialog = active === undefined ? undefined : host.dialogs.get(active);
    const now = { logs: host.callLog.entries, active, call: dialog?.call, offer: dialog?.offer };
    if (hasSameMembers(now, seen)) return;
    seen = now;
    sync();
  };

  const subscriptions = [
    runtime.addListener('callAction', sync),
    runtime.addListener('wake', ({ topic }) => {
      if (topic !== 'closed') return sync();
      for (const { call, contact, conversation } of host.dialogs.values()) {
        if (!call.voice || !liveCall(call)) continue;
        host.hangup(contact.publicKey).catch(() => conversation.calls.finish(CALL_ENDED));
      }
    }),
  ];
  const timer = setInterval(sync, SYNC_EVERY);
  const ends = [
    ...subscriptions.map(subscription => () => subscription.remove()),
    () => clearInterval(timer),
    appState.watch(state => {
      if (state === 'active') sync();
    }),
    registerNativeReceptionWork(() => {
      compare();
      return work.settled();
    }, 'notification'),
  ];

  return {
    reserveOnAnswer: true,
    async begin(session, peer, name, video) {
      await syncAndroidBackground({ forceService: true });
      if (end.signal.aborted) return;
      const expiresAt = Date.now() + OUTGOING_MS;
      await nativeCallOperation(() => runtime.outgoingCall({ session, peer, name, video, expiresAt }), NO_SERVICE);
      await held.keep(session, peer, liveCall);
    },
    sync: syncChanged,
    check: compare,
    close() {
      if (end.signal.aborted) return;
      end.abort();
      for (const stop of ends) stop();
      held.close();
    },
  };
}
