/*
 * Binds the chat aura to its store key; the exported load is `reload`, so it reads again even
 * after an earlier read.
 */
import { validChatAura } from './chat-auras';
import { deviceStylePreference } from './device-style';

export const {
  get: chatAuraPreference,
  watch: watchChatAuraPreference,
  reload: loadChatAuraPreference,
  save: saveChatAuraPreference,
} = deviceStylePreference('roda.chat-aura.v1', validChatAura);
