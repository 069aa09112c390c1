import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { FailurePlate } from '@/screens/chat/notices/notice-plates';
import { Button } from '@/ui/kit/controls/button';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { loadOlder } from './find-message';
import type { OpenGroup } from './use-open-group';

/** Above the oldest message: the way to those that only the server has. */
export function OlderMessages({ group }: { group: OpenGroup }) {
  const { chat, hasOlder, isLoadingOlder, historyError, isHistoryKnown } = group;
  // Where nothing older is to come, a failure is one of what is new: the next refresh mends it.
  if (!hasOlder && (isHistoryKnown || !historyError)) return null;
  return (
    <View style={styles.place}>
      {historyError !== '' && <FailurePlate>{t(historyError)}</FailurePlate>}
      {hasOlder && (
        <Button
          secondary
          compact
          disabled={isLoadingOlder}
          onPress={() => void (chat && loadOlder(chat).catch(() => {}))}
        >
          {t(isLoadingOlder ? 'Загрузка…' : 'Загрузить предыдущие сообщения')}
        </Button>
      )}
    </View>
  );
}

const styles = StyleSheet.create({ place: { alignItems: 'center', gap: uiSize(6), padding: uiSize(8) } });
