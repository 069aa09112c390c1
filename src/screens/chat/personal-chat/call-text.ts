import { CALL_ENDED, CALL_ENDED_BY_PEER, CALL_MISSED } from '@/calls/state/call-ends';
import { canonicalTranslationSource } from '@/core/i18n/catalogue';
import { t } from '@/core/i18n/language';

const SHORT_TEXTS: { readonly [text: string]: string } = {
  [CALL_MISSED]: 'Пропущенный',
  [CALL_ENDED_BY_PEER]: 'Звонок завершен',
  [CALL_ENDED]: 'Звонок завершен',
  'Не удалось завершить звонок. Попробуйте снова': 'Нет звонка',
  'Не удалось соединить звонок. Попробуйте снова': 'Нет звонка',
  'Нет звонка. Попробуйте снова': 'Нет звонка',
};

/** What a chat says of a call that is over, in a few words. It takes texts that were translated already, too. */
export function chatCallText(text: string): string {
  const source = canonicalTranslationSource(text);
  if (/^Не удалось начать звонок(?:[.!]|$)/.test(source)) return t('Не удалось начать звонок');
  return t(SHORT_TEXTS[source.replace(/\.$/, '')] ?? source);
}
