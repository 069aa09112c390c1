import { appState } from '@/platform/app-state';
import type { AndroidRuntime } from '../android-runtime';
import { callTone } from './call-tones';

type CallService = Pick<
  AndroidRuntime,
  'outgoingCall' | 'reportIncomingCall' | 'connectedCall' | 'finishCall' | 'callConnectedSound' | 'callVisibility'
>;

/**
 * Calls where the system has no service for them: the app's own screens show them and ring, so every report just
 * succeeds. `play` plays the short tone by which people hear that they can talk now.
 */
export function createCallService(play: (address: string) => Promise<unknown>): CallService {
  const greeted = new Set<string>();
  return {
    outgoingCall: async () => {},
    reportIncomingCall: async () => {},
    connectedCall: async () => {},
    async callConnectedSound(session, sound) {
      if (greeted.has(session)) return;
      greeted.add(session);
      if (sound) await play(callTone('connected').address);
    },
    async finishCall(session) {
      greeted.delete(session);
    },
    callVisibility: async () => ({ callScreen: false, appForeground: appState.current === 'active' }),
  };
}
