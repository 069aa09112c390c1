import { useEffect, useState } from 'react';
import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';

const PAUSE_MS = 5000;

/** The keys of the members who are online; undefined while that isn't known. It is asked for as long as the caller is shown. */
export function useGroupPresence(hub: GroupHub | undefined, groupId: string): ReadonlySet<string> | undefined {
  const isVisible = useAppVisible();
  const revision = useGroups(() => groupOf(hub, groupId)?.revision);
  const [online, setOnline] = useState<ReadonlySet<string>>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision may have other members
  useEffect(() => {
    if (!isVisible || !hub || hub.closed || groupOf(hub, groupId)?.state !== 'active') return;
    const stop = followPresence(hub, groupId, setOnline);
    return () => {
      stop();
      setOnline(undefined);
    };
  }, [hub, groupId, revision, isVisible]);
  return online;
}

/** Asks until the function is called that it gives back; after a failure `tell` gets nothing. */
export function followPresence(
  hub: GroupHub,
  groupId: string,
  tell: (online: ReadonlySet<string> | undefined) => void,
): () => void {
  const asking = new AbortController();
  const { signal } = asking;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const ask = async () => {
    try {
      const path = `/api/groups/presence?groupId=${encodeURIComponent(groupId)}`;
      const reply = await hub.api.groupRequest(path, undefined, signal);
      if (!signal.aborted && !hub.closed) tell(onlineMembers(reply, groupOf(hub, groupId)?.members ?? []));
    } catch {
      // Nobody is told: the next answer counts.
      if (!signal.aborted) tell(undefined);
    }
    if (!signal.aborted) timer = setTimeout(ask, PAUSE_MS);
  };
  void ask();
  return () => {
    asking.abort();
    clearTimeout(timer);
  };
}

function groupOf(hub: GroupHub | undefined, groupId: string) {
  return hub?.groups.find(({ id }) => id === groupId);
}

function onlineMembers(reply: unknown, members: readonly { publicKey: string }[]): ReadonlySet<string> {
  const isEntry = (entry: unknown): entry is { publicKey: string; online: boolean } =>
    isRecord(entry) && typeof entry.publicKey === 'string' && typeof entry.online === 'boolean';
  if (!isRecord(reply) || !Array.isArray(reply.members) || !reply.members.every(isEntry)) {
    throw wrongReply();
  }
  const known = new Set(members.map(({ publicKey }) => publicKey));
  return new Set(reply.members.filter(({ publicKey, online }) => online && known.has(publicKey)).map(e => e.publicKey));
}
