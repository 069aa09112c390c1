import type { RemovalMode } from '@/chat/letters/remove-letter';
import { mailboxOpened, type SocialLetter } from '@/model/letters/social-letter';

/** What the sheet of a letter asks: what to do, or whether to remove it in one way or another. */
export type RemovalStep = 'menu' | 'delete' | 'valuable' | 'recall' | 'recall-delete';

type RemovalWords = { label: string; effect: string };

const HIDE = 'При удалении конверт и его уведомление исчезнут со всех ваших устройств';
const mailboxWords: Readonly<Record<RemovalStep, RemovalWords>> = {
  menu: { label: 'Удалить', effect: HIDE },
  delete: { label: 'Удалить', effect: HIDE },
  valuable: { label: 'Удалить', effect: HIDE },
  recall: { label: 'Отозвать конверт', effect: 'У получателя конверт исчезнет, а у вас останется в черновиках.' },
  'recall-delete': { label: 'Отозвать и удалить конверт', effect: 'Закрытый конверт удалится у обоих.' },
};

/** What is asked first when a letter is to go. In a mailbox an own one that is still closed goes for both sides. */
export function deleteConfirmation(letter: SocialLetter, isMailbox: boolean): RemovalStep {
  const isClosed = letter.from === 'me' && letter.declinedAt === undefined && !mailboxOpened(letter);
  return isMailbox && isClosed ? 'recall-delete' : 'delete';
}

/** In a chat there may be something valuable in a letter: own ones and opened ones are asked for twice. */
export function isAskedTwice({ from, openedAt }: SocialLetter, isMailbox: boolean): boolean {
  return !isMailbox && (from === 'me' || openedAt !== undefined);
}

export function mailboxRemovalAction(step: RemovalStep, isMailbox: boolean): RemovalMode {
  if (!isMailbox) return 'legacy';
  return step === 'recall' || step === 'recall-delete' ? step : 'hide';
}

/** What the removal is called, and what comes of it, in Russian. */
export function envelopeRemoval(letter: SocialLetter, step: RemovalStep, isMailbox: boolean): RemovalWords {
  const { label, effect } = isMailbox ? mailboxWords[step] : chatWords(letter);
  return {
    label,
    effect: step === 'valuable' ? 'В конверте могут быть ценные подарки. Сохраните нужное перед удалением.' : effect,
  };
}

function chatWords(letter: SocialLetter): RemovalWords {
  if (mailboxOpened(letter)) return { label: 'Удалить мою копию', effect: HIDE };
  if (letter.from === 'me') {
    return {
      label: 'Отозвать конверт',
      effect: 'Закрытый конверт и уведомления исчезнут у обоих. После общего открытия удалится только ваша копия.',
    };
  }
  return {
    label: 'Отказаться от подарка',
    effect: 'Конверт удалится у вас. Автор узнает, что вы не можете принять подарок.',
  };
}
