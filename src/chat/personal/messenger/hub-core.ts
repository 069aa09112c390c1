import type { ServerState } from '@/chat/presence-labels';
import type { Identity } from '@/core/crypto/identity';
import type { DeviceCalls } from '../calls/device-calls';
import type { CallLog } from './call-log';
import type { Dialog } from './dialog';
import type { Times } from './local-record-format';

/** What the parts of a `Messenger` know of it. */
export type HubCore = {
  /** Set once the hub has started. */
  readonly identity?: Identity;
  readonly closed: boolean;
  readonly server: ServerState;
  readonly dialogs: ReadonlyMap<string, Dialog>;
  readonly blocked: ReadonlySet<string>;
  readonly callLog: CallLog;
  readonly reads: Times;
  readonly calls: DeviceCalls;

  emit(): void;
  saveLocal(): Promise<void>;
};
