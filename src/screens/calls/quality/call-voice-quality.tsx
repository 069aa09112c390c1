/*
 * Draws a line that names the current voice quality mode and opens a window with the choices.
 * Access and mode come from hooks on shared stores, which the choices in the window read as well,
 * so no callback has to carry a new mode back to the line. The open flag is the one piece of state
 * kept here; `state` is just handed through to the choices, which take their error text from it.
 */
import { useState } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { qualityOptions } from '@/calls/quality/quality-choices';
import type { CallState } from '@/calls/state/call-state';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { callColors } from '../call-look';
import { QualityWindow } from './quality-window';
import { useQualityAccess } from './use-quality-access';
import { useVoiceQuality, VoiceQualityChoices } from './voice-quality-choices';

/** In a call, the way to the quality of the own voice, for those who may choose it. */
export function CallVoiceQuality({ state }: { state: CallState['quality'] }) {
  const isAllowed = useQualityAccess();
  const mode = useVoiceQuality();
  const [isOpen, setOpen] = useState(false);
  if (!isAllowed) {
    // Set during the render, which React allows for a component's own state. The state outlives
    // the empty result, so without this the window would spring open again once access comes back.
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
      <QualityWindow
        isOpen={isOpen}
        onClose={close}
        title={t('Качество связи')}
        corner={<CloseButton size={22} color={colors.ink} label={t('Закрыть качество связи')} onPress={close} />}
      >
        <VoiceQualityChoices state={state} />
      </QualityWindow>
    </>
  );
}

const styles = StyleSheet.create({
  entry: { flexDirection: 'row', alignItems: 'center', alignSelf: 'center', gap: uiSize(6), minHeight: 44 },
  entryText: { fontSize: uiSize(14), color: callColors.soft },
});
