import { isHex, isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import type { Group } from '@/model/messages/groups/group-record';
import { openRecord } from '../storage/sealed-record';
import { parseDirectory, parseListedGroup } from './directory-merge';
import type { GroupHub } from './group-hub';

const WRONG_LIST = 'Неверные данные общих чатов.';

/** The server's last full list of groups. */
type KnownDirectory = {
  readonly version: string;
  readonly groups: readonly Group[];
  readonly identity: Identity;
};

/** The list of groups as the server knows it, and as the device knew it at its start. */
export class DirectorySync {
  private known: KnownDirectory | undefined;
  /** The numbers of the last request for the list, and of the newest one that was answered. */
  private lastRequest = 0;
  private lastAnswered = 0;
  private localLoad: Promise<void> | undefined;
  private unreadable: unknown;

  constructor(private readonly hub: GroupHub) {}

  /** Why a record of the last list could not be read; nothing when all could. */
  get failure(): unknown {
    return this.unreadable;
  }

  /** Shows the groups that the device knows. After a failure it may be tried again. */
  loadLocal(): Promise<void> {
    this.localLoad ??= loadDirectory(this.hub).catch(failure => {
      this.localLoad = undefined;
      throw failure;
    });
    return this.localLoad;
  }

  /** Takes the server's list of groups in, if it has changed. */
  async syncGroups(): Promise<void> {
    const { hub } = this;
    const { directory } = hub;
    hub.assertOpen();
    const request = ++this.lastRequest;
    const identity = { ...hub.identity };
    const cached = this.known && hub.sameDirectoryIdentity(this.known.identity) ? this.known : undefined;
    const reply = await hub.api.groupDirectory(cached?.version ?? '', true);
    await directory.serialize(async () => {
      hub.assertOpen();
      if (!hub.sameDirectoryIdentity(identity)) throw new Error('Профиль изменился. Откройте чат заново.');
      if (request < this.lastAnswered) return;
      if (!isRecord(reply)) throw new Error(WRONG_LIST);
      if (reply.unchanged === true) {
        if (!cached || reply.version !== cached.version || reply.groups !== undefined) throw new Error(WRONG_LIST);
        if (this.known !== cached) return;
        await directory.applyNow(cached.groups);
      } else {
        const groups = this.parseList(reply.groups);
        await directory.applyNow(groups);
        const { version } = reply;
        this.known = isHex(version, 64) ? { version, groups, identity } : undefined;
      }
      this.lastAnswered = request;
    });
  }

  close(): void {
    this.known = undefined;
  }

  /** A group that can't be read keeps its last known record, and stops no other. */
  private parseList(list: unknown): Group[] {
    if (!Array.isArray(list)) throw new Error(WRONG_LIST);
    this.unreadable = undefined;
    const groups: Group[] = [];
    for (const value of list) {
      try {
        groups.push(parseListedGroup(value, this.hub.groups));
      } catch (failure) {
        this.unreadable ??= failure;
      }
    }
    return groups;
  }
}

async function loadDirectory(hub: GroupHub): Promise<void> {
  const text = await hub.storage.get(hub.directory.key);
  hub.assertOpen();
  if (text !== null) await hub.apply(parseDirectory(await openRecord(text, hub.identity)));
}
