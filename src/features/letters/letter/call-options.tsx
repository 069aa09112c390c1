/*
 * Draws a card with three ways to bring the other person in, an audio call, a video call and an
 * invitation, and notes below it that the envelope opens without a call too. It keeps no state:
 * the props tell which buttons work and which notes appear, and a press goes straight to `onCall`
 * or `onInvite`.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import type { EnvelopePalette } from '../looks/envelope-look';

type CallOptionsProps = {
  /** What the other one is called. */
  name: string;
  /**
   * Switches the audio and the video button together.
   */
  canCall: boolean;
  canInvite: boolean;
  /**
   * Changes the line under the buttons and nothing else; whether one can invite again is up to
   * `canInvite`.
   */
  isInvited: boolean;
  /**
   * Adds a note at the end. It doesn't block the call buttons, so a caller that allows no second
   * call has to lower `canCall` as well.
   */
  isBesideOtherCall: boolean;
  /**
   * True asks for video, false for voice alone.
   */
  onCall: (isVideo: boolean) => void;
  onInvite: () => void;
  palette: EnvelopePalette;
};

/** How to have the other one there: by a call, or by a word in the chat. */
export function CallOptions(props: CallOptionsProps) {
  const { name, canCall, canInvite, isInvited, onCall, onInvite, palette } = props;
  // For the notes. The captions inside `Option` use the same text style but take the ink colour.
  const small = [styles.small, { color: palette.muted }];
  const button = { colour: palette.accent, ink: palette.ink };
  // The line under the buttons is a polite live region, so its change from the hint to the
  // confirmation is read out without cutting off other speech.
  return (
    <View style={styles.options}>
      <View
        testID="together-call-options"
        style={[styles.card, { backgroundColor: palette.surface, borderColor: palette.line }]}
      >
        <SectionText matchIos accessibilityRole="header" style={[styles.title, { color: palette.ink }]}>
          {t('Созвониться')}
        </SectionText>
        <View style={styles.buttons}>
          <Option
            {...button}
            testID="together-audio-call"
            icon="phone"
            label={t('Аудиозвонок')}
            caption={t('Голос')}
            isEnabled={canCall}
            onPress={() => onCall(false)}
          />
          <Option
            {...button}
            testID="together-video-call"
            icon="video"
            label={t('Видеозвонок')}
            caption={t('Видео')}
            isEnabled={canCall}
            onPress={() => onCall(true)}
          />
          <Option
            {...button}
            testID="together-invite"
            icon="inviteVoice"
            label={t('Позвать')}
            caption={t('Позвать')}
            isEnabled={canInvite}
            onPress={onInvite}
          />
        </View>
        <SectionText matchIos accessibilityLiveRegion="polite" style={small}>
          {isInvited
            ? `${t('Приглашение уже в вашем чате')} ✓`
            : t('Нажми «Позвать», и {0} получит приглашение для совместного открытия', [name])}
        </SectionText>
      </View>
      <SectionText matchIos style={small}>
        {t('Можно открыть и без звонка')}
      </SectionText>
      {props.isBesideOtherCall && (
        <SectionText matchIos style={small}>
          {t('Сейчас идёт другой разговор. Можно открыть конверт без нового звонка.')}
        </SectionText>
      )}
    </View>
  );
}

type OptionProps = {
  testID: string;
  icon: IconName;
  /**
   * Read out instead of `caption`: 'Аудиозвонок' is heard where 'Голос' is seen.
   */
  label: string;
  caption: string;
  colour: string;
  ink: string;
  isEnabled: boolean;
  onPress: () => void;
};

/**
 * `disabled` is what blocks the press; the opacity of 0.5 just makes it visible. The icon takes
 * `colour` and the caption `ink`, so the two can differ.
 */
function Option({ testID, icon, label, caption, colour, ink, isEnabled, onPress }: OptionProps) {
  return (
    <Pressable
      testID={testID}
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={!isEnabled}
      onPress={onPress}
      style={[styles.option, !isEnabled && styles.off]}
    >
      <Icon name={icon} size={24} color={colour} />
      <SectionText matchIos style={[styles.small, { color: ink }]}>
        {caption}
      </SectionText>
    </Pressable>
  );
}

/**
 * `option` has `flex: 1`, so the three buttons share the row equally whatever their captions: a
 * row of 330 gives 110 to each.
 */
const styles = StyleSheet.create({
  options: { gap: 8 },
  card: { gap: 6, padding: 12, borderWidth: 1, borderRadius: 16 },
  title: { fontSize: 16, lineHeight: 23, fontWeight: '600', textAlign: 'center' },
  buttons: { flexDirection: 'row' },
  option: { flex: 1, minHeight: 50, alignItems: 'center', justifyContent: 'center', gap: 2 },
  small: { fontSize: 13, lineHeight: 19, textAlign: 'center' },
  off: { opacity: 0.5 },
});
