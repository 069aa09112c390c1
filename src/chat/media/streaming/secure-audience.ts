import { raceAbort, throwIfAborted } from '@/basics/abort';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { secureMessagingSession } from '@/secure/protocol/chat/session';
import { SecureConversationError } from '@/secure/protocol/coordinator/error';
import type { ChatCore } from '../../personal/conversation/chat-core';

/** Whether a secure chat is still the one that a video is for. */
export type SecureAudience = {
  /** Fails when the transfer was cancelled, or the chat was closed or has another server. */
  assertOpen(signal: AbortSignal): void;
  /** Fails as well once the chat has other members, or this device is another one. */
  assertCurrent(signal: AbortSignal): Promise<void>;
};

const CANCELLED = 'Передача видео отменена.';
const CHANGED = 'Изменился состав защищённой беседы. Передача остановлена.';
/** A transfer looks several times for each of its requests. All looks of a moment share one exchange with the relay. */
const SHARED_MS = 5000;

/** `device` is the own one: that which sends the video, or that which its message came to. Keys may be renewed meanwhile. */
export function secureAudience(
  chat: ChatCore,
  { room, epoch, policyDigest }: SecureCheckpoint,
  device: string,
): SecureAudience {
  const origin = chat.server?.origin;
  let shared: { readonly look: Promise<void>; readonly until: number } | undefined;

  async function look(): Promise<void> {
    const { coordinator, client, status } = await secureMessagingSession(chat.identity.publicKey);
    const current = await coordinator.checkpoint(room).catch((error: unknown) => {
      const hasLeft = error instanceof SecureConversationError && error.code === 'SECURE_ROOM_NOT_JOINED';
      throw hasLeft ? new Error(CHANGED) : error;
    });
    const engine = await status();
    const isSame =
      current.policyDigest === policyDigest &&
      current.epoch >= epoch &&
      client.origin === origin &&
      engine?.ready === true &&
      engine.device?.device === device &&
      engine.fences.some(fence => fence.room === room);
    if (!isSame) throw new Error(CHANGED);
  }

  function sharedLook(): Promise<void> {
    if (shared && performance.now() < shared.until) return shared.look;
    const own = { look: look(), until: performance.now() + SHARED_MS };
    shared = own;
    own.look.catch(() => {
      if (shared === own) shared = undefined;
    });
    return own.look;
  }

  function assertOpen(signal: AbortSignal): void {
    throwIfAborted(signal, CANCELLED);
    chat.assertOpen();
    if (chat.server?.origin !== origin) throw new Error(CHANGED);
  }

  return {
    assertOpen,
    async assertCurrent(signal) {
      assertOpen(signal);
      await raceAbort(sharedLook(), signal, CANCELLED);
      assertOpen(signal);
    },
  };
}
