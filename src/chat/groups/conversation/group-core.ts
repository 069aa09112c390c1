import type { Called } from '@/basics/class-operations';
import type { GroupConversation } from './group-conversation';

/** What the parts of a `GroupConversation` know of it. */
export type GroupCore = Called<
  GroupConversation,
  | 'hub'
  | 'publicKey'
  | 'summary'
  | 'epoch'
  | 'closed'
  | 'readOnly'
  | 'visible'
  | 'messages'
  | 'pendingWork'
  | 'removedMediaKeys'
  | 'assertOpen'
  | 'change'
> & { serial<Result>(step: () => Promise<Result> | Result): Promise<Result> };
