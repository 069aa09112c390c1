/*
 * Shows where the voice message stands and lets the user move in it, play it, and hear it with or
 * without its discussion. What is drawn comes from the result of useListening, and presses go back
 * to its `listening`, whose changes cause the next render. The step chips and the track both end
 * in `listening.seek`, which cuts to whole seconds and keeps within the duration, so positions are
 * passed on here without bounds. While `isLocked` holds, all these controls are off, so the moment
 * can't be moved from here under a recording or a message being sent.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { formatVoiceDiscussionTime } from '@/core/formats/voice-discussion.words';
import { t } from '@/core/i18n/language';
import { stepKeys } from '@/screens/media/playback/step-keys';
import { isGoneForGood } from '@/screens/media/resource/media-resource';
import { Chip } from '@/ui/kit/controls/chip';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { Card, looks } from './card';
import type { VoiceDiscussionThread } from './discussion-index';
import type { useListening } from './use-listening';

type PlayerCardProps = {
  thread: VoiceDiscussionThread;
  author: string;
  player: ReturnType<typeof useListening>;
  /** Something is being recorded or sent for this moment. */
  isLocked: boolean;
};

/** The voice message, and the moment in it that is spoken of. */
export function PlayerCard({ thread, author, player, isLocked }: PlayerCardProps) {
  // `shownMs` runs along while the voice message itself plays and is otherwise the stored moment,
  // so it stands still during an answer. An empty `error` means none, and a retry is offered
  // unless isGoneForGood rules it out.
  const { listening, withDiscussion, shownMs, isPlaying, isReady, isLoading, error, retry } = player;
  // The root of a discussion has to be a voice message: without `voice` this line throws.
  const { duration } = thread.root.message.voice!;
  // Steps count from what is shown, not from the stored moment. During play at 7500, +5 asks for
  // 12500 and lands on 12000; at 3000, −5 asks for -2000 and lands on 0. A seek also pauses and
  // lets go of the question that was to be answered.
  const step = (title: string, ms: number) => (
    <Chip disabled={isLocked} onPress={() => listening.seek(shownMs + ms)}>
      {title}
    </Chip>
  );
  return (
    <Card>
      <SectionText style={looks.title}>{author}</SectionText>
      <SectionText style={looks.hint}>
        {t('Выберите момент. Вопрос придёт отдельным сообщением в этот же чат.')}
      </SectionText>
      <View style={looks.row}>
        <Chip isChosen={!withDiscussion} disabled={isLocked} onPress={() => listening.choose(false)}>
          {t('Оригинал')}
        </Chip>
        <Chip isChosen={withDiscussion} disabled={isLocked} onPress={() => listening.choose(true)}>
          {t('С обсуждением')}
        </Chip>
      </View>
      <View style={looks.row}>
        <SectionText style={own.time}>{formatVoiceDiscussionTime(shownMs)}</SectionText>
        <SectionText style={looks.hint}>{`/ ${formatVoiceDiscussionTime(duration)}`}</SectionText>
      </View>
      <Track thread={thread} atMs={shownMs} disabled={isLocked} onSeek={listening.seek} />
      <View style={looks.row}>
        {step('−5', -5000)}
        <Chip isMain disabled={isLocked || !isReady} onPress={listening.toggle}>
          {t(isPlaying ? 'Пауза' : 'Слушать')}
        </Chip>
        {step('+5', 5000)}
      </View>
      {isLoading && <SectionText style={looks.hint}>{t('Загружаем голос…')}</SectionText>}
      {error !== '' && (
        <View style={looks.row}>
          <SectionText accessibilityRole="alert" style={looks.failure}>
            {t(error)}
          </SectionText>
          {!isGoneForGood(error) && (
            <Chip disabled={isLocked} onPress={retry}>
              {t('Повторить')}
            </Chip>
          )}
        </View>
      )}
    </Card>
  );
}

/**
 * `atMs` and `onSeek` are both in milliseconds of the voice message; pixels and percentages stay
 * inside the track.
 */
type TrackProps = { thread: VoiceDiscussionThread; atMs: number; disabled: boolean; onSeek: (ms: number) => void };

function Track({ thread: { root, questions }, atMs, disabled, onSeek }: TrackProps) {
  // Measured by onLayout; starting at 1 keeps the division by it defined until then. A touch is
  // scaled by it: at 75 of 300 wide, in a message of 20000 ms, it asks for 5000.
  const [width, setWidth] = useState(1);
  const { duration } = root.message.voice!;
  // Turns a time into a place on the track: 5000 of 20000 is 25%. A recording may run past its
  // stated duration, and the cap keeps 20300 of 20000 at 100%.
  const part = (ms: number) => `${Math.min(100, (100 * ms) / duration)}%` as const;
  return (
    <View
      role="slider"
      aria-label={t('Момент в исходном голосовом')}
      aria-disabled={disabled}
      aria-valuemin={0}
      aria-valuemax={duration}
      aria-valuenow={Math.min(duration, Math.round(atMs))}
      aria-valuetext={formatVoiceDiscussionTime(atMs)}
      {...stepKeys(direction => {
        // Keys don't pass through the touch responder, so the lock is checked here too. Moves are
        // by 1000 ms, because `seek` cuts to whole seconds and would lose a smaller step forward.
        if (!disabled) onSeek(atMs + 1000 * direction);
      })}
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      onStartShouldSetResponder={() => !disabled}
      onResponderRelease={({ nativeEvent }) => onSeek((nativeEvent.locationX / width) * duration)}
      style={own.track}
    >
      <View style={own.bar}>
        <View style={[own.played, { width: part(atMs) }]} />
      </View>
      {questions.map(({ entry, atMs: asked }) => (
        <View key={entry.message.id} style={[own.marker, { left: part(asked) }]} />
      ))}
    </View>
  );
}

/**
 * The marker is pulled left by half its width, 4 of 8, so that its middle and not its edge stands
 * at the question's moment.
 */
const own = themedStyles(() => ({
  time: { fontSize: uiSize(28), fontWeight: '700', fontVariant: ['tabular-nums'], color: colors.ink },
  // The touches are its own: they tell where on it they are.
  track: { height: uiSize(42), justifyContent: 'center', pointerEvents: 'box-only', cursor: 'pointer' } as object,
  bar: { height: uiSize(6), borderRadius: uiSize(3), overflow: 'hidden', backgroundColor: colors.line },
  played: { height: '100%', backgroundColor: colors.blue },
  marker: {
    position: 'absolute',
    width: uiSize(8),
    height: uiSize(16),
    marginLeft: -uiSize(4),
    borderRadius: uiSize(4),
    opacity: 0.75,
    backgroundColor: colors.blue,
  },
}));
