import type { VideoStreams } from '../session/peer-session';
import type { CallLogEntry } from './call-log-entry';
import type { CallEndReason, CallState } from './call-state';

/** What the phone's call service is told of a chat, and may do with its call. */
export type SystemCallDialog = {
  readonly contact: {
    readonly publicKey: string;
    readonly name: string;
    readonly photo?: string | undefined;
    /** The contact's own switch for sounds. */
    readonly notificationSound?: boolean | undefined;
  };
  readonly call: CallState;
  readonly offer?: unknown;
  readonly initialized: boolean;
  readonly conversation: {
    readonly calls: {
      finish(reason: string, endReason?: CallEndReason): void;
      leaveToOther(reason: string): void;
      giveUpRinging(): void;
      mute(isMuted: boolean): void;
      setCameraEnabled(isEnabled: boolean): Promise<void>;
      videoStreams(): VideoStreams;
    };
  };
};

/** The messenger, as far as the service is concerned. */
export type SystemCallHost = {
  readonly dialogs: ReadonlyMap<string, SystemCallDialog>;
  /** `active` is the contact with whom there is a call; nobody once that has ended. */
  readonly calls: { readonly active?: string | undefined };
  /** The calls of the last time: another list after every change. */
  readonly callLog: { readonly entries: readonly CallLogEntry[] };
  readonly api?: { nativeCallStatus(session: string, peer: string): Promise<unknown> } | undefined;
  wake(): void;
  accept(peer: string): Promise<void>;
  hangup(peer: string): Promise<void>;
};

type Alerts = {
  readonly sound: boolean;
  readonly vibration: boolean;
  readonly incomingCalls: boolean;
  readonly ringtone: string;
};

/** How calls sound and look where the app itself doesn't show them. */
export type CallAlerts = {
  current(): Alerts;
  load(): Promise<unknown>;
  /** The address of the chosen ringtone. */
  ringtone(): Promise<string>;
  /** The colours of the theme, and what lengths are multiplied by. */
  look(): { colors: object; scale: number };
};

let provided = (): CallAlerts => ({
  current: () => ({ sound: false, vibration: false, incomingCalls: false, ringtone: '' }),
  load: async () => {},
  ringtone: async () => '',
  look: () => ({ colors: {}, scale: 1 }),
});

/** The app hands this in at its start. */
export function provideCallAlerts(alerts: () => CallAlerts): void {
  provided = alerts;
}

export const callAlerts = (): CallAlerts => provided();
