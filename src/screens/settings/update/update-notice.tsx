/*
 * Shows a link back to an update in progress, and nothing otherwise.
 */
import { Pressable } from 'react-native';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useSigningUpdate } from './update-provider';

/** Reminds of an update that was begun. */
export function AndroidSigningUpdateNotice({ onOpen }: { onOpen: () => void }) {
  const update = useSigningUpdate();
  const snapshot = update?.state.snapshot;
  // Appears when the update can be resumed, the installed app is at the `transition` stage and
  // nothing blocks it. Without a provider's value or a snapshot it stays hidden.
  if (!snapshot?.resumable || snapshot.installed.stage !== 'transition' || update?.isBlocked) return null;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Продолжить обновление Rivu')}
      onPress={onOpen}
      style={g.notice}
    >
      <SectionText style={g.good}>{t('Завершите обновление защиты Rivu →')}</SectionText>
    </Pressable>
  );
}
