import { isUnsent } from '@/chat/letters/letter-retries';
import { socialRuntime } from '@/chat/letters/social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { failureText } from '@/core/i18n/failure-text';
import { readableNetworkError } from '@/core/i18n/readable-errors';
import type { MailboxDraftRepository } from '@/model/letters/drafts/draft-repository';
import type { SocialLetter } from '@/model/letters/social-letter';
import { envelopeActionSound } from '@/ui/sounds/alerts';
import { isLetterContact } from '../runtime/use-letter-contacts';
import { newDraftId } from './draft-media';
import type { MailboxWork } from './mailbox-work';
import { packDraft } from './send-draft';
import type { WrittenLetter } from './written-letter';

type Needs = {
  hub: Messenger;
  mode: SocialLetter['mode'];
  drafts: MailboxDraftRepository;
  written: WrittenLetter;
  work: MailboxWork;
  /** Ends what is watched of letters that have left. */
  signal: AbortSignal;
  isLive: () => boolean;
};

const SENDING = 'Конверт сохранён. Отправляем близкому человеку…';

/** Sends what was written, and says how far it has come. `onStored` hears when the letter needs no draft any more. */
export function createLetterSending(needs: Needs, onStored: (peer: string) => void) {
  const { hub, mode, drafts, written, work, signal, isLive } = needs;

  /** What is said of a letter holds only for a while: one that couldn't be sent leaves by itself later. */
  function sayWhile(isSo: (letter: SocialLetter) => boolean, id: string, text: string): void {
    let wasThere = false;
    const unwatch = socialRuntime.watch(() => {
      const letter = socialRuntime.current().letters.find(letter => letter.id === id);
      wasThere ||= letter !== undefined;
      if (!wasThere || (letter && isSo(letter))) return;
      unwatch();
      work.hush(text);
    });
    signal.addEventListener('abort', unwatch);
  }

  async function send(): Promise<void> {
    const { draft } = written.current();
    const { peer, title, text } = draft;
    const id = newDraftId();
    await drafts.save(draft, id);
    const { conversation, media } = await packDraft(hub, drafts, draft);
    if (!isLive() || !isLetterContact(hub, peer) || hub.dialogs.get(peer)?.conversation !== conversation) return;
    // Once the letter is stored the mailbox is free again: to send it may take long.
    await new Promise<void>(resolve => {
      const leave = () => {
        onStored(peer);
        work.tell(SENDING);
        sayWhile(({ status }) => status !== 'delivered', id, SENDING);
        envelopeActionSound('send');
        resolve();
      };
      conversation.letters.sendSocial({ title, text, mode }, media, leave, id).catch(failure => {
        const error = readableNetworkError(failureText(failure));
        work.hush();
        work.complain(error);
        sayWhile(isUnsent, id, error);
        resolve();
      });
    });
  }

  /** The letter leaves, or waits on this device until it can. */
  return () => work.act(send, 'Сохраняем…');
}
