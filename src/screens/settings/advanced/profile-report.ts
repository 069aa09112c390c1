/*
 * Builds a report of several lines by reading the identity, the names of the stored keys and the
 * contact list of this profile. A signed-out profile is reported without touching the storage. A
 * failure while reading adds a line instead of rejecting, and the lines collected before it stay.
 */
import { Platform } from 'react-native';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { contactsKey, serverAccessKey } from '@/core/crypto/profile/stored-keys';
import { t } from '@/core/i18n/language';
import { keyValueStore } from '@/platform/key-value-store';

/** What this device holds of the profile, for the support: counts and whether things are there, and nothing secret. */
export async function profileReport(): Promise<string> {
  const lines = [t('Проверка «RUVI»'), `${Platform.OS} ${Platform.Version ?? ''}`.trim()];
  const found = (isThere: boolean) => t(isThere ? 'найден' : 'не найден');
  if (nativeProfile.isSignedOut()) {
    lines.push(t('Профиль заблокирован. Войдите в тот же аккаунт для проверки переписки.'));
  } else {
    // Both reads come before the first line is added, so if one fails, no statement about the key
    // is made.
    try {
      const identity = await nativeProfile.inspectIdentity();
      const keys = await keyValueStore.getAllKeys();
      lines.push(t('Ключ профиля: {0}', [found(identity !== null)]));
      if (identity) {
        const own = contactsKey(identity.publicKey);
        const stored = await keyValueStore.getItem(own);
        // Nothing stored counts as zero contacts. Content that can't be decrypted or is no list
        // ends in the `catch`, so no wrong number is shown.
        const contacts = stored === null ? [] : decryptLocal(stored, identity);
        if (!Array.isArray(contacts)) throw new Error('invalid-contacts');
        // Looks at the names of the keys alone; the access data itself isn't read.
        const hasAccess = keys.some(
          key => key === serverAccessKey(identity.publicKey) || key.startsWith(`roda.auth.v1:${identity.publicKey}:`),
        );
        lines.push(
          t('Контактов на устройстве: {0}', [contacts.length]),
          t('Другие списки контактов: {0}', [
            keys.filter(key => key.startsWith(contactsKey('')) && key !== own).length,
          ]),
          t('Сохранённый доступ: {0}', [found(hasAccess)]),
          t('Контакты прочитаны. Вернитесь в приложение, чтобы проверить подключение к серверу.'),
        );
      }
    } catch {
      lines.push(t('Хранилище или ключ не удалось прочитать. Данные не изменены.'));
    }
  }
  lines.push('', t('Эта проверка не содержит паролей, секретных ключей, ссылок-приглашений или текста переписки.'));
  return lines.join('\n');
}
