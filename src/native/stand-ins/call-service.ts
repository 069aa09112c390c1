import { appState } from '@/platform/app-state';
import type { AndroidRuntime } from '../android-runtime';
import { callTone } from './call-tones';

type CallService = Pick<
  AndroidRuntime,
  | 'outgoingCall'
  | 'reportIncomingCall'
  | 'answeringCall'
  | 'connectedCall'
  | 'finishCall'
  | 'callConnectedSound'
  | 'callVisibility'
>;

export type RingingCall = Pick<
  Parameters<AndroidRuntime['reportIncomingCall']>[0],
  'session' | 'peer' | 'name' | 'video' | 'vibration'
>;

/** Tells of a call that rings where nobody sees the app. */
type CallNotices = { showRinging(call: RingingCall): Promise<void>; endRinging(session: string): Promise<void> };

/**
 * Calls where the system has no service for them: the app's own screens show them and ring, and a notice leads there.
 * `play` plays the short tone by which people hear that they can talk now.
 */
export function createCallService(play: (address: string) => Promise<unknown>, notices: CallNotices): CallService {
  const greeted = new Set<string>();
  const ringing = new Map<string, RingingCall>();
  let isWatching = false;

  function watch(): void {
    if (isWatching) return;
    isWatching = true;
    appState.watch(state => {
      if (state !== 'background') return;
      for (const call of ringing.values()) notices.showRinging(call).catch(() => {});
    });
  }

  async function endRinging(session: string): Promise<void> {
    if (ringing.delete(session)) await notices.endRinging(session);
  }

  return {
    outgoingCall: async () => {},
    async reportIncomingCall({ session, peer, name, video, vibration }) {
      watch();
      const call = { session, peer, name, video, vibration };
      ringing.set(session, call);
      if (appState.current === 'active') return;
      await notices.showRinging(call);
      // It may have ended while the notice was on its way.
      if (!ringing.has(session)) await notices.endRinging(session);
    },
    answeringCall: endRinging,
    connectedCall: endRinging,
    async callConnectedSound(session, sound) {
      if (greeted.has(session)) return;
      greeted.add(session);
      if (sound) await play(callTone('connected').address);
    },
    async finishCall(session) {
      greeted.delete(session);
      await endRinging(session);
    },
    callVisibility: async () => ({ callScreen: false, appForeground: appState.current === 'active' }),
  };
}
