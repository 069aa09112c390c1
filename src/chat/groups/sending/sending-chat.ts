import type { GroupMessage } from '@/model/messages/message-records';
import type { Departures } from '../../departures';
import type { GroupCore } from '../conversation/group-core';
import type { OpenedFiles } from '../files/opened-files';
import type { GroupOutbox } from './outbox';
import type { SentWires } from './sent-wires';

/** A chat from which messages leave. */
export type SendingChat = GroupCore & {
  readonly departures: Departures<GroupMessage>;
  readonly outbox: GroupOutbox;
  readonly sentWires: SentWires;
  readonly openedFiles: OpenedFiles;

  /** All is well again, if nothing else has gone wrong since. */
  takeBack(text: string): void;
  /** The same for all that went wrong before a message of this time was written, and has left now. */
  takeBackUntil(time: number): void;
};
