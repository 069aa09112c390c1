import { openPeerSession } from '@/calls/session/open-peer-session';
import type { PeerSession, PeerSessionCallbacks, PeerSessionOptions } from '@/calls/session/peer-session';
import type { IceSignal } from '@/model/calls/ice-signal';

export { attachAudio } from '@/calls/devices/remote-audio';

/** Carries a signal to the other page. */
declare const carry: (signal: IceSignal) => Promise<void>;

type Told = { [Name in keyof PeerSessionCallbacks]?: Parameters<PeerSessionCallbacks[Name]>[0] | undefined };

/** One side of a call in the page of a test, which does what else the chat does. */
export class CallSide {
  readonly session: PeerSession;
  /** The last value of each kind that the session told. */
  readonly told: Told = {};

  constructor({ iceServers, routing }: Pick<PeerSessionOptions, 'iceServers' | 'routing'>) {
    const callbacks = new Proxy({ ice: carry, refreshIce: async () => iceServers } as PeerSessionCallbacks, {
      get: (own, name: keyof PeerSessionCallbacks) =>
        own[name] ??
        ((value: never) => {
          this.told[name] = value ?? true;
        }),
    });
    this.session = openPeerSession({ mode: 'vps-relay', qualityMode: 'auto', iceServers, routing, callbacks });
  }
}
