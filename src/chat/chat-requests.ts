import { createListeners } from '@/basics/listeners';
import { isHex } from '@/basics/record-checks';

/** A wish to show a chat: "personal:" and a contact's key, or "group:" and a group's id. */
export type TogetherChatRequest = {
  /** The profile that asks. */
  owner: string;
  id: string;
};

const listeners = createListeners<[TogetherChatRequest]>();

/** Reaches those who watch now; a request that names no chat reaches nobody. */
export function requestTogetherChat(request: TogetherChatRequest): void {
  const { owner, id } = request;
  const [kind, key, ...rest] = id.split(':');
  const isChat = (kind === 'personal' && isHex(key, 64)) || (kind === 'group' && isHex(key, 32));
  if (isHex(owner, 64) && isChat && !rest.length) listeners.notify(request);
}

export function watchTogetherChat(listener: (request: TogetherChatRequest) => void): () => void {
  return listeners.add(listener);
}
