import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { qualityOptions } from '@/calls/quality/quality-choices';
import type { CallState } from '@/calls/state/call-state';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { callColors } from '../call-look';
import { useQualityAccess } from './use-quality-access';
import { useVoiceQuality, VoiceQualityChoices } from './voice-quality-choices';

/** In a call, the way to the quality of the own voice, for those who may choose it. */
export function CallVoiceQuality({ state }: { state: CallState['quality'] }) {
  useLanguage();
  const isAllowed = useQualityAccess();
  const mode = useVoiceQuality();
  const [isOpen, setOpen] = useState(false);
  if (!isAllowed) {
    if (isOpen) setOpen(false);
    return null;
  }
  const close = () => setOpen(false);
  return (
    <>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Качество связи')}
        onPress={() => setOpen(true)}
        style={styles.entry}
      >
        <SectionText style={styles.entryText}>
          {t('Качество связи ·')} {mode === 'auto' ? t('Авто') : t(qualityOptions[mode].title)}
        </SectionText>
        <Icon name="chevron" size={16} color={callColors.soft} />
      </Pressable>
      <SequencedModal visible={isOpen} transparent animationType="fade" onRequestClose={close}>
        <View style={styles.veil}>
          <View style={looks.card}>
            <View style={g.row}>
              <SectionText accessibilityRole="header" style={[g.heading, g.flex]}>
                {t('Качество связи')}
              </SectionText>
              <Pressable
                accessibilityRole="button"
                accessibilityLabel={t('Закрыть качество связи')}
                onPress={close}
                style={styles.close}
              >
                <Icon name="close" size={22} color={colors.ink} />
              </Pressable>
            </View>
            <ScrollView>
              <VoiceQualityChoices state={state} />
            </ScrollView>
          </View>
        </View>
      </SequencedModal>
    </>
  );
}

const looks = themedStyles(() => ({
  card: {
    width: '100%',
    maxWidth: uiSize(420),
    maxHeight: '90%',
    padding: uiSize(20),
    gap: uiSize(10),
    borderRadius: uiSize(24),
    backgroundColor: colors.surface,
  },
}));

const styles = StyleSheet.create({
  entry: { flexDirection: 'row', alignItems: 'center', alignSelf: 'center', gap: uiSize(6), minHeight: 44 },
  entryText: { fontSize: uiSize(14), color: callColors.soft },
  veil: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    padding: uiSize(16),
    backgroundColor: callColors.veil,
  },
  close: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
});
