import { nativeServerOrigin } from '@/account/service/origin';
import { t } from '@/core/i18n/language';
import { RIVU_DOMAIN_ORIGIN, RIVU_LOGICAL_ORIGINS } from '@/net/deployment';
import { shareSheet } from '@/platform/share-sheet';

export { nativeServerOrigin as invitationOrigin } from '@/account/service/origin';
export { pickNativeContact } from '@/platform/address-book';

/** What somebody is sent who doesn't have the app yet. */
export function installationMessage(link: string): string {
  return [
    t('Откройте «RUVI». Инструкция со схемами уже внутри.'),
    link,
    // The browsers' own names stay as they are, so that people find them.
    `iPhone / iPad: Safari → ${t('Поделиться')} → ${t('На экран Домой')}`,
    `Android: Chrome → ⋮ → ${t('Установить')}`,
    t('Следующий шаг: откройте значок «Rivu», создайте аккаунт или войдите. Код приглашения придёт отдельно.'),
  ].join('\n\n');
}

/** The page of the app for browsers. */
export function webApplicationLink(origin: string = nativeServerOrigin()): string {
  return RIVU_LOGICAL_ORIGINS.includes(origin) ? `${RIVU_DOMAIN_ORIGIN}/web` : `${origin}/open.html?install=1`;
}

/** True also when the person closes the sheet without sending anything. */
export async function shareInvitation(text: string): Promise<true> {
  await shareSheet.shareText(text, t('Скопировано. Вставьте в сообщение близкому.'));
  return true;
}
