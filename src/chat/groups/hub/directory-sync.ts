import { isHex, isRecord } from '@/basics/record-checks';
import type { Group } from '@/model/messages/groups/group-record';
import { openRecord } from '../storage/sealed-record';
import { parseDirectory, parseListedGroup } from './directory-merge';
import type { GroupHub } from './group-hub';

const WRONG_LIST = 'Неверные данные общих чатов.';

export const directorySyncOperations = {
  /** Shows the groups that the device knows. After a failure it may be tried again. */
  loadLocal(this: GroupHub): Promise<void> {
    this.localDirectoryLoad ??= loadDirectory(this).catch(failure => {
      this.localDirectoryLoad = undefined;
      throw failure;
    });
    return this.localDirectoryLoad;
  },

  /** Takes the server's list of groups in, if it has changed. */
  async syncGroups(this: GroupHub): Promise<void> {
    this.assertOpen();
    const request = ++this.directoryRequest;
    const identity = { ...this.identity };
    const cached = this.directory && this.sameDirectoryIdentity(this.directory.identity) ? this.directory : undefined;
    const reply = await this.api.groupDirectory(cached?.version ?? '', true);
    await this.serializeDirectory(async () => {
      this.assertOpen();
      if (!this.sameDirectoryIdentity(identity)) throw new Error('Профиль изменился. Откройте чат заново.');
      if (request < this.directoryApplied) return;
      if (!isRecord(reply)) throw new Error(WRONG_LIST);
      if (reply.unchanged === true) {
        if (!cached || reply.version !== cached.version || reply.groups !== undefined) throw new Error(WRONG_LIST);
        if (this.directory !== cached) return;
        await this.applyCurrent(cached.groups);
      } else {
        const groups = parseList(this, reply.groups);
        await this.applyCurrent(groups);
        const { version } = reply;
        this.directory = isHex(version, 64) ? { version, groups, identity } : undefined;
      }
      this.directoryApplied = request;
    });
  },
};

async function loadDirectory(hub: GroupHub): Promise<void> {
  const text = await hub.storage.get(hub.directoryKey);
  hub.assertOpen();
  if (text !== null) await hub.apply(parseDirectory(await openRecord(text, hub.identity)));
}

/** A group that can't be read keeps its last known record, and stops no other. */
function parseList(hub: GroupHub, list: unknown): Group[] {
  if (!Array.isArray(list)) throw new Error(WRONG_LIST);
  hub.directoryFailure = undefined;
  const groups: Group[] = [];
  for (const value of list) {
    try {
      groups.push(parseListedGroup(value, hub.groups));
    } catch (failure) {
      hub.directoryFailure ??= failure;
    }
  }
  return groups;
}
