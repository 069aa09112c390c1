/*
 * Draws the page on which a reader meets the other person before a joint letter opens. It keeps no
 * state of its own: everything that changes comes in through `state`, and each press goes back out
 * through a function of `state` or through `onBack`. While a call exists, the envelope picture and
 * the call options give way. One status line or a countdown tells what happens next, and
 * `statusOf` picks the words for that line.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../look/appearance';
import { JointCountdown } from '../look/joint/countdown';
import { SupportMailboxButton } from '../look/mailbox-button';
import { PAGE_MARGIN, usePageWidth } from '../look/mailbox-sizes';
import { lineSize } from '../look/title-size';
import type { EnvelopePalette } from '../looks/envelope-look';
import type { useTogetherLetter } from '../together/use-together-letter';
import { CallOptions } from './call-options';
import { TogetherEnvelopeArt } from './envelope-art';
import { Participants } from './participants';

type WaitingRoomProps = {
  letter: SocialLetter;
  name: string;
  /**
   * Whatever the hook returns, taken whole, so a field renamed there shows up here as a type
   * error. The hook itself isn't called in this component; its result has to be handed in.
   */
  state: ReturnType<typeof useTogetherLetter>;
  onBack: () => void;
};

/** Where two people meet before they open a letter. */
export function WaitingRoom({ letter, name, state, onBack }: WaitingRoomProps) {
  const { id, palette, ink, display } = useEnvelopeAppearance('together');
  const width = usePageWidth();
  // `ready` decides what the main button says and does: a press asks for the opposite of it.
  // `openAt` is compared with `undefined`, so a time of 0 would count as well. The countdown also
  // needs `online`; without a connection the status line comes back, even if a time is set.
  const { ready, call, openAt } = state;
  // The title has the page less one margin on either side. The picture above takes the full
  // `width` instead, and its negative margins undo those of the page.
  const fontSize = lineSize(letter.title, width - 2 * PAGE_MARGIN, 26);
  // Shared by the button for readiness and the one that goes on without a call. `as const` keeps
  // 'read' a literal type instead of widening it to string.
  const button = { palette, lookId: id, treatment: 'read' } as const;
  return (
    <>
      {!call && (
        <View style={styles.art}>
          <TogetherEnvelopeArt size={width} />
        </View>
      )}
      <SectionText
        matchIos
        accessibilityRole="header"
        style={[
          styles.title,
          { color: ink, fontSize, lineHeight: Math.ceil(1.2 * fontSize) },
          display && { fontFamily: display },
        ]}
      >
        {letter.title}
      </SectionText>
      <Participants
        peer={letter.peer}
        name={name}
        room={state.room}
        isOwnReady={state.isOwnReady}
        isPeerReady={state.isPeerReady}
      />
      {openAt !== undefined && state.online ? (
        <JointCountdown lookId={id} openAt={openAt} label={t('Открываем вместе…')} />
      ) : (
        <SectionText
          matchIos
          testID="together-status"
          accessibilityLiveRegion="polite"
          style={[styles.small, { color: palette.muted }]}
        >
          {t(statusOf(state))}
        </SectionText>
      )}
      <SupportMailboxButton
        {...button}
        testID="together-ready"
        compact
        secondary={ready}
        label={t(ready ? 'Отменить готовность' : 'Готов(а) открыть')}
        disabled={!state.canReady}
        onPress={() => state.setReady(!ready)}
      />
      {!call && (
        <CallOptions
          name={name}
          canCall={state.canCall}
          canInvite={state.canInvite}
          isInvited={state.isInvited}
          isBesideOtherCall={state.isBesideOtherCall}
          onCall={state.startCall}
          onInvite={state.invite}
          palette={palette}
        />
      )}
      {state.isCallLost && (
        <>
          <SectionText matchIos style={[styles.small, { color: palette.muted }]}>
            {t('Звонок завершился. Можно созвониться снова или продолжить без звонка.')}
          </SectionText>
          <SupportMailboxButton
            {...button}
            secondary
            label={t('Продолжить без звонка')}
            onPress={state.continueWithoutCall}
          />
        </>
      )}
      <View testID="together-room-navigation" style={styles.navigation}>
        <Way
          icon="eye"
          label={t('В конверте')}
          palette={palette}
          disabled={letter.from === 'peer'}
          expanded={letter.from === 'me' ? state.isLookedInto : undefined}
          onPress={() => state.lookInto(!state.isLookedInto)}
        />
        <Way icon="back" label={t('Позже')} palette={palette} onPress={onBack} />
      </View>
    </>
  );
}

/** What the two wait for, in Russian. */
function statusOf(state: WaitingRoomProps['state']): string {
  // The order matters, as the first match wins and hides the rest. Offline with attachments still
  // loading, the reader is told about the connection, not the attachments. The texts are keys for
  // `t`, which the caller applies.
  if (!state.online) return 'Для первого открытия нужен интернет';
  if (state.media.isLoading) return 'Получаем вложения…';
  if (!state.isDelivered) return 'Сначала конверт должен сохраниться у получателя.';
  // Comes before the checks of readiness, so someone who returns is asked to confirm again rather
  // than told that a confirmation is under way.
  if (state.interrupted) return 'Вы вернулись. Подтвердите готовность снова.';
  // `ready` without `isOwnReady` is the gap between the wish to be ready and its confirmation.
  // Once `isOwnReady` holds, the next line takes over until the other person is ready too.
  if (state.ready && !state.isOwnReady) return 'Подтверждаем…';
  if (state.isOwnReady && !state.isPeerReady) return 'Ждём готовность близкого человека';
  return 'Когда вы оба подтвердите готовность совместно, конверт откроется';
}

type WayProps = {
  icon: IconName;
  label: string;
  palette: EnvelopePalette;
  disabled?: boolean;
  /**
   * Left undefined, the button doesn't present itself as something that unfolds. That is the case
   * for the way back, and for letters from the other person, whose look inside is disabled.
   */
  expanded?: boolean | undefined;
  onPress: () => void;
};

/**
 * A button that shares its row equally with its neighbour. When disabled, only the icon and the
 * label fade; the ground and the border keep their full colours.
 */
function Way({ icon, label, palette, disabled = false, expanded, onPress }: WayProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      aria-expanded={expanded}
      disabled={disabled}
      onPress={onPress}
      style={[styles.way, { backgroundColor: palette.surface, borderColor: palette.line }]}
    >
      <View style={[styles.wayFace, disabled && styles.off]}>
        <Icon name={icon} size={19} color={palette.ink} />
        <SectionText matchIos style={[styles.wayLabel, { color: palette.ink }]}>
          {label}
        </SectionText>
      </View>
    </Pressable>
  );
}

/**
 * The negative margin of `art` must stay equal to the margin of the page, or the picture no longer
 * reaches both edges. `flexShrink` lets a long label wrap beside its icon instead of pushing out
 * of the button.
 */
const styles = StyleSheet.create({
  art: { marginHorizontal: -PAGE_MARGIN },
  title: { fontWeight: '700', textAlign: 'center' },
  small: { fontSize: 13, lineHeight: 19, textAlign: 'center' },
  navigation: { flexDirection: 'row', gap: 10 },
  way: { flex: 1, justifyContent: 'center', minHeight: 44, paddingHorizontal: 6, borderWidth: 1, borderRadius: 14 },
  wayFace: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 6 },
  wayLabel: { flexShrink: 1, fontSize: 15, lineHeight: 20 },
  off: { opacity: 0.55 },
});
