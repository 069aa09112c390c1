import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { connectPhones, type PhoneServer, restartableServer, startPhone } from '../personal/phones.fixture';
import type { GroupConversation } from './conversation/group-conversation';
import type { GroupHub } from './hub/group-hub';

export type GroupPhone = Awaited<ReturnType<typeof startGroupPhone>>;

/** A phone as those of the personal chat, whose groups run as well. */
export async function startGroupPhone(name: string, server: PhoneServer, content?: DeviceContent) {
  const phone = await startPhone(name, server, content);
  const { attachGroupRuntime } = await import('./runtime/group-runtime');
  const { appState } = await import('@/platform/app-state.memory');
  // Its groups would go on asking the server while the next files are tested.
  onTestFinished(() => appState.change('background'));
  let groups: GroupHub | undefined;
  const detach = attachGroupRuntime(state => {
    groups = state.hub ?? groups;
  });
  const kill = phone.kill;
  phone.kill = () => {
    const left = kill();
    detach();
    groups?.close();
    groups?.api.close();
    return left;
  };
  await vi.waitFor(() => {
    if (!groups?.online) throw new Error(`The groups of ${name} don't get through. ${groups?.error ?? ''}`);
    // It sends all that waits first.
  });

  const hub = groups as unknown as GroupHub;
  return Object.assign(phone, {
    groups: hub,
    /** Asks the server now, and not at the next turn, until it answers. */
    async refresh(): Promise<void> {
      await hub.refreshing?.catch(() => {});
      await vi.waitFor(() => hub.refresh(true));
    },
    async chat(groupId: string): Promise<GroupConversation> {
      return vi.waitFor(() => {
        const chat = hub.conversations.get(groupId);
        if (!chat) throw new Error(`${name} has no such group. ${hub.error}`);
        return chat;
      });
    },
    /** Accepts or declines the invitation to a group. */
    async decide(groupId: string, accept = true): Promise<void> {
      const { items } = (await hub.api.groupRequest('/api/groups/invitations')) as {
        items: { id: string; groupId: string; direction: string }[];
      };
      const invitation = items.find(item => item.groupId === groupId && item.direction === 'incoming');
      if (invitation) await hub.api.groupRequest('/api/groups/invitations/decision', { id: invitation.id, accept });
    },
  });
}

/**
 * Anna and two contacts of hers, on a server of their own. It ends with the test, and so do the phones that are in the list
 * by then.
 */
export async function startFriends() {
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const phones: GroupPhone[] = [];
  onTestFinished(async () => {
    for (const phone of phones) phone.kill();
    await server.close();
    await rm(folder, { recursive: true });
  });
  for (const name of ['Anna', 'Boris', 'Vera']) phones.push(await startGroupPhone(name, server));
  for (const other of phones.slice(1)) await connectPhones(phones[0]!, other);
  return { server, phones: phones as [GroupPhone, GroupPhone, GroupPhone] };
}

export const personOf = ({ key, name }: GroupPhone) => ({ publicKey: key, name });

/** A group of the first phone's person and the others, all of whom have joined. */
export async function groupOfPhones(phones: readonly GroupPhone[]): Promise<string> {
  const [first, ...others] = phones as [GroupPhone, ...GroupPhone[]];
  const { id } = await first.groups.create('Friends', others.map(personOf));
  for (const other of others) await other.decide(id);
  for (const phone of phones) await phone.refresh();
  return id;
}
