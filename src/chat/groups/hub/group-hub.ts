import { createSingleFlight } from '@/basics/single-flight';
import { type Identity, sameKeys } from '@/core/crypto/identity';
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
import type { GroupHubHooks, WallpaperLoad } from './hub-records';
import { LiveInbox } from './live-inbox';
import { GroupNotices } from './message-notice';
import { picturesOperations } from './pictures';
import { refreshOperations } from './refresh';
import { serverPolicyOperations } from './server-policy';

/** The group chats of one profile. A closed hub is never opened again. */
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

  // Operations that lie in the files of their areas, each written with `this: GroupHub`.
  readonly initialize = serverPolicyOperations.initialize;
  readonly refresh = refreshOperations.refresh;
  readonly wallpaper = picturesOperations.wallpaper;
  readonly cover = picturesOperations.cover;
  readonly profileCover = picturesOperations.profileCover;
  readonly mutate = serverChangeOperations.mutate;
  readonly update = serverChangeOperations.update;
  readonly add = serverChangeOperations.add;
  readonly role = serverChangeOperations.role;
  readonly leave = serverChangeOperations.leave;
  readonly delete = serverChangeOperations.delete;
  readonly create = createGroupOperations.create;
  readonly createTogether = togetherGroupOperations.createTogether;
  readonly remove = removalOperations.remove;
  readonly secureLifecycle = lifecycleActionOperations.secureLifecycle;
  readonly assertSecureAudience = audienceOperations.assertSecureAudience;
  readonly setMuted = mutingOperations.setMuted;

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

  assertOpen(): void {
    if (this.closed) throw new Error('Общий чат закрыт.');
  }

  /** Tells the owner of a change; a closed hub tells nobody. */
  emit(): void {
    if (!this.closed) this.hooks.changed?.();
  }

  /** Whether these are still the keys that the hub works with. */
  sameDirectoryIdentity(identity: Identity): boolean {
    return sameKeys(this.identity, identity);
  }

  /** When the app leaves the screen. */
  pausePendingMedia(): void {
    this.pendingMedia.clear();
    for (const conversation of this.conversations.values()) conversation.incomingFiles.pausePendingMedia();
  }

  async clearHistory(groupId: string): Promise<void> {
    await this.conversations.get(groupId)?.deletions.clear();
  }

  /** For good. What is stored stays. */
  close(): void {
    this.closed = true;
    this.directory.close();
    this.directorySync.close();
    this.pendingMedia.clear();
    this.wallpapers.clear();
    this.notices.close();
    for (const conversation of this.conversations.values()) conversation.close();
    this.conversations.clear();
    this.groups = [];
  }
}
