import { vi } from 'vitest';
import { digestFile } from '@/core/crypto/codecs';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { buildSocialBundle } from '@/model/letters/social-bundle';
import type { SocialLetter } from '@/model/letters/social-letter';
import { type restartableServer, startPhone } from '../personal/phones.fixture';
import type { RemovalMode } from './remove-letter';

export const photos = [Uint8Array.of(1, 2, 3), new Uint8Array(300_000).fill(7)];

export type LetterPhone = Awaited<ReturnType<typeof startLetterPhone>>;

/** A phone that keeps its letters as the app does. Only one may be starting at a time. */
export async function startLetterPhone(
  name: string,
  server: Awaited<ReturnType<typeof restartableServer>>,
  content?: DeviceContent,
) {
  const phone = await startPhone(name, server, content);
  const { attachMessengerRuntime } = await import('../personal/messenger/messenger-runtime');
  const { keepLetters } = await import('./keep-letters');
  const { openSocial, socialRuntime } = await import('./social-runtime');
  const { waitAtLetter } = await import('./joint-opening');
  const { removeMailboxEnvelope } = await import('./remove-letter');
  const { supportDraftRepository } = await import('@/model/letters/drafts/draft-repository');
  const { draftStores } = await import('@/model/letters/drafts/draft-stores');
  /** The titles of all letters that were ever to be seen here. */
  const seen = new Set<string>();
  socialRuntime.watch(() => {
    for (const { title } of socialRuntime.current().letters) seen.add(title);
  });
  const keeper = keepLetters(phone.hub);
  const detach = attachMessengerRuntime(keeper.update);

  const letterPhone = {
    ...phone,
    hub: phone.hub,
    seen,
    letters: () => socialRuntime.current().letters,
    state: () => socialRuntime.current(),
    drafts: (mode: SocialLetter['mode']) => supportDraftRepository(draftStores[mode], phone.key),
    /** Opens the window of the letters. */
    look: () => openSocial(),
    /** Sends a letter with photos. It is stored at once; whether it leaves is another matter. */
    async write(other: { key: string }, title: string, mode: SocialLetter['mode']): Promise<void> {
      const { conversation } = await phone.dialog(other);
      const items = photos.map(data => ({ name: 'sea.jpg', mime: 'image/jpeg', kind: 'image' as const, data }));
      const media = await buildSocialBundle(items, digestFile);
      await new Promise<void>((resolve, reject) => {
        conversation.letters.sendSocial({ title, text: '', mode }, media, resolve).catch(reject);
      });
    },
    find: (title: string) =>
      vi.waitFor(() => {
        const letter = letterPhone.letters().find(each => each.title === title);
        if (!letter) throw new Error(`${name} has no letter “${title}”. ${socialRuntime.current().error}`);
        return letter;
      }),
    remove: (letter: SocialLetter, mode: RemovalMode) => removeMailboxEnvelope(phone.hub, letter, mode),
    waitAt: (letter: SocialLetter) => waitAtLetter(phone.hub, letter, () => {}),
    kill() {
      const left = phone.kill();
      detach();
      keeper.close();
      return left;
    },
    async killAfter(writes: number) {
      const left = await phone.killAfter(writes);
      letterPhone.kill();
      return left;
    },
  };
  return letterPhone;
}
