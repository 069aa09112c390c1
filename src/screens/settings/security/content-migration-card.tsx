/*
 * Reports the state of the move of stored chats for the current profile, with the amount moved so
 * far and a way to go on after an error. It only reads the shared migration state; the button
 * hands over to retryLocalContentMigration, and what follows arrives through the same hook.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import {
  type LocalContentMigrationState,
  retryLocalContentMigration,
  useLocalContentMigrationState,
} from '@/screens/shell/content-migration';
import { useHub } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

const UNDER_WAY = 'Обновляем хранилище. Перепиской можно пользоваться во время переноса.';

/**
 * Typed by the states themselves: a new state without a text here won't compile. Waiting and
 * running read the same to the user.
 */
const texts: { readonly [state in LocalContentMigrationState['state']]: string } = {
  done: 'Хранилище обновлено. Медиа и текстовая история сохраняются локально без дополнительного шифрования.',
  error: 'Перенос остановлен. Исходные данные сохранены.',
  paused: 'Перенос продолжится, когда приложение будет открыто и звонки, запись и отправка завершатся.',
  waiting: UNDER_WAY,
  running: UNDER_WAY,
};

/** How far the move of the chats into their present layout has come. */
export function LocalContentMigrationStatus() {
  const owner = useHub(hub => hub?.publicKey);
  const migration = useLocalContentMigrationState();
  // A state that belongs to another profile isn't shown, for instance just after a switch of
  // profiles.
  if (!migration || migration.owner !== owner) return null;
  const { state, movedRecords, movedBytes, error } = migration;
  // The amount is left out at 0 bytes and once all is done; 1,572,864 bytes read as 1.5. An empty
  // error text gives way to the general one.
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Хранилище переписки')}
      </SectionText>
      <SectionText style={g.body}>{t(texts[state])}</SectionText>
      {state !== 'done' && movedBytes > 0 && (
        <SectionText style={g.small}>
          {t('Перенесено файлов: {0} · {1} МиБ', [movedRecords, (movedBytes / 2 ** 20).toFixed(1)])}
        </SectionText>
      )}
      {state === 'error' && (
        <>
          <SectionText accessibilityRole="alert" style={g.error}>
            {t(error || 'Не удалось завершить перенос.')}
          </SectionText>
          <Button compact secondary onPress={retryLocalContentMigration}>
            {t('Продолжить перенос')}
          </Button>
        </>
      )}
    </View>
  );
}
