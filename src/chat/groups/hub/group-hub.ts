import { addOperations, type Joined } from '@/basics/class-operations';
import { createSingleFlight } from '@/basics/single-flight';
import type { Identity } from '@/core/crypto/identity';
import type { Group } from '@/model/messages/groups/group-record';
import type { ServerClient } from '@/net/api/client/server-client';
import type { RandomSource } from '@/platform/random';
import type { GroupConversation } from '../conversation/group-conversation';
import { GroupMediaReceiveQueue } from '../files/chat-turns';
import { audienceOperations } from '../members/audience';
import { createGroupOperations, type PendingGroupCreation } from '../members/create-group';
import { lifecycleActionOperations } from '../members/lifecycle-action';
import { mutingOperations } from '../members/muting';
import { removalOperations } from '../members/removal';
import { serverChangeOperations } from '../members/server-change';
import { togetherGroupOperations } from '../members/together-group';
import type { OutgoingVideoPartReuse } from '../sending/wire-records';
import type { GroupStorage } from '../storage/group-storage-type';
import { GroupDirectory } from './directory';
import { DirectorySync } from './directory-sync';
import { GroupOrder } from './group-order';
import { hubLifeOperations } from './hub-life';
import type { GroupHubHooks, WallpaperLoad } from './hub-records';
import { LiveInbox } from './live-inbox';
import { GroupNotices } from './message-notice';
import { picturesOperations } from './pictures';
import { refreshOperations } from './refresh';
import { serverPolicyOperations } from './server-policy';

/** Every operation of the hub, by area: each file holds its methods, written with `this: GroupHub`. */
const areas = [
  hubLifeOperations,
  serverPolicyOperations,
  refreshOperations,
  picturesOperations,
  serverChangeOperations,
  createGroupOperations,
  togetherGroupOperations,
  removalOperations,
  lifecycleActionOperations,
  audienceOperations,
  mutingOperations,
] as const;

export interface GroupHub extends Joined<typeof areas> {}

/** The group chats of one profile. A closed hub is never opened again. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the last line gives the class what the interface promises
export class GroupHub {
  /** What the server can do. */
  protocol: 1 | 2 = 2;
  groupVideoStream = false;
  progressiveFiles = false;
  groupFileReadBatch = false;
  messageDeletion: 0 | 2 = 0;
  deliverySnapshot = false;
  /** For so many days the server keeps messages. */
  retentionDays = 30;

  /** Ordered by their last message. Always replaced, never changed in place. */
  groups: readonly Group[] = [];
  /** One for each group in which the profile is, and for secure ones that it left. */
  readonly conversations = new Map<string, GroupConversation>();
  /** What went wrong in the last refresh. */
  error = '';
  online = false;
  /** When the server last told of a change. As long as it can't, there may be one at any time. */
  lastNews = Number.POSITIVE_INFINITY;
  closed = false;
  /** The first refresh is over: what comes now is new. */
  historyBootstrapped = false;

  readonly wallpapers = new Map<string, WallpaperLoad>();
  readonly pendingMedia = new GroupMediaReceiveQueue(() => this.mediaActive);

  readonly directory: GroupDirectory;
  readonly directorySync = new DirectorySync(this);
  readonly order: GroupOrder;
  readonly inbox = new LiveInbox(this);
  readonly notices = new GroupNotices(this);

  refreshing?: Promise<void> | undefined;

  /** The creation that is under way, or has failed and may be repeated. */
  pendingCreate?: PendingGroupCreation | undefined;
  /** Together creations, removals of members and secure lifecycle actions that run. */
  readonly togetherCreates = createSingleFlight<Group>();
  readonly secureRemovals = createSingleFlight<Group | undefined>();
  readonly lifecycleActions = createSingleFlight<Group | undefined>();
  outgoingVideoParts?: OutgoingVideoPartReuse | undefined;

  constructor(
    readonly identity: Identity,
    readonly api: ServerClient,
    readonly storage: GroupStorage,
    readonly random: RandomSource,
    readonly hooks: GroupHubHooks = {},
  ) {
    this.directory = new GroupDirectory(this);
    this.order = new GroupOrder(this);
  }

  /** Takes a list of groups in, and opens and closes their chats. */
  apply(groups: readonly Group[]): Promise<void> {
    return this.directory.serialize(() => this.directory.applyNow(groups));
  }

  /** Looks anew at what the secure protocol says of the groups. */
  reconcileDirectory(): Promise<void> {
    return this.directory.serialize(() => this.directory.applyNow(this.groups));
  }

  /** Takes the server's list of groups in, if it has changed. */
  syncGroups(): Promise<void> {
    return this.directorySync.syncGroups();
  }

  /** Shows the groups that the device knows. */
  loadLocal(): Promise<void> {
    return this.directorySync.loadLocal();
  }

  /** Brings a group to the front of the list, if it is still the membership in which something happened. */
  promoteGroup(groupId: string, epoch: string): Promise<void> {
    return this.order.promoteGroup(groupId, epoch);
  }

  get publicKey(): string {
    return this.identity.publicKey;
  }

  /** Files may be fetched. */
  get mediaActive(): boolean {
    return !this.closed && this.mayReceive && this.hooks.canPollMedia?.() !== false;
  }

  get mayReceive(): boolean {
    return this.hooks.canReceive?.() !== false;
  }
}

addOperations(GroupHub, areas);
