import { markSocialOpened } from '@/model/letters/letter-store';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { Messenger } from '../personal/messenger/messenger';
import { supportRef } from './letter-refs';
import { reconcileSupport } from './reconcile';
import { socialRuntime } from './social-runtime';

/** Opens a received letter for the first time, once the server knows: its sender will hear of it. */
export async function openSupportLetter(hub: Messenger, letter: SocialLetter): Promise<void> {
  if (!hub.api || !socialRuntime.current().online) throw new Error('Для первого открытия подключитесь к серверу.');
  const control = await hub.api.supportOpen(supportRef(letter, hub.publicKey!));
  if (!hub.closed) await reconcileSupport(hub.identity!, [control]);
  if (!hub.closed) await markSocialOpened(letter);
}
