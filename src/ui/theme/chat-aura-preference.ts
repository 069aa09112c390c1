import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import { createSingleFlight } from '@/basics/single-flight';
import { keyValueStore } from '@/platform/key-value-store';
import { type ChatAuraId, defaultChatAura, validChatAura } from './chat-auras';

/** The chosen aura of this device, as its plain id. */
export const CHAT_AURA_KEY = 'roda.chat-aura.v1';

export type ChatAuraStorage = { read(): Promise<string | null | undefined>; write(id: ChatAuraId): Promise<void> };

export type ChatAuraPreference = {
  get(): ChatAuraId;
  /** Calls `listener` after each change. Gives back the function that ends it. */
  watch(listener: () => void): () => void;
  /** Never fails, and never undoes a choice made while it reads. */
  load(): Promise<ChatAuraId>;
  /** Fails when the choice can't be stored, and then nothing changes. */
  save(id: ChatAuraId): Promise<void>;
};

export function createChatAuraPreference(
  storage: ChatAuraStorage,
  initial: ChatAuraId = defaultChatAura,
): ChatAuraPreference {
  const listeners = createListeners();
  let current = initial;
  let saves = 0;
  const writes = createSerialQueue();
  const loads = createSingleFlight<ChatAuraId>();

  const publish = (value: unknown) => {
    const next = validChatAura(value);
    if (next === current) return;
    current = next;
    listeners.notify();
  };
  const read = async () => {
    const savesBefore = saves;
    try {
      const stored = await storage.read();
      if (saves === savesBefore) publish(stored);
    } catch {
      // The current look stays.
    }
    return current;
  };
  return {
    get: () => current,
    watch: listeners.add,
    load: () => loads(CHAT_AURA_KEY, read),
    save(id) {
      const chosen = validChatAura(id);
      saves++;
      return writes.run(CHAT_AURA_KEY, async () => {
        await storage.write(chosen);
        publish(chosen);
      });
    },
  };
}

export const {
  get: chatAuraPreference,
  watch: watchChatAuraPreference,
  load: loadChatAuraPreference,
  save: saveChatAuraPreference,
} = createChatAuraPreference({
  read: () => keyValueStore.getItem(CHAT_AURA_KEY),
  write: id => keyValueStore.setItem(CHAT_AURA_KEY, id),
});
