import type { ServerState } from '@/chat/presence-labels';
import type { Identity } from '@/core/crypto/identity';
import type { DeviceCalls } from '../calls/device-calls';
import type { CallLog } from './call-log';
import type { Dialog } from './dialog';
import type { SeenMarks } from './seen-marks';

/** What the parts of a `Messenger` know of it. */
export type HubCore = {
  /** Set once the hub has started. */
  readonly identity?: Identity;
  readonly closed: boolean;
  readonly server: ServerState;
  readonly dialogs: ReadonlyMap<string, Dialog>;
  readonly blocked: ReadonlySet<string>;
  readonly callLog: CallLog;
  readonly seen: SeenMarks;
  readonly calls: DeviceCalls;

  emit(): void;
  saveLocal(): Promise<void>;
};
