/*
 * Shows a shared location as a PlaceCard with the time left, the accuracy and, for an own one, a
 * button that ends the sharing. Whether `onStop` is given tells an own location from somebody
 * else's, and so decides which of the two warnings about old positions can appear. The time left
 * is worked out from the shared clock at each drawing, and a timer merely causes the drawings, so
 * a late tick doesn't make the countdown drift.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { sharedTime } from '@/basics/shared-time';
import { t } from '@/core/i18n/language';
import { locationActive, type SharedLocation } from '@/model/messages/live-location';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { clockTime } from '@/screens/message/bubble/meta-line';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { useLiveLocationStatus } from '../live/live-location-status';
import { StopSharingGlyph } from '../map/glyphs';
import { LocationLayerMap } from '../provider/layer-map';
import { locationFontSize } from '../text-size';
import { Accuracy, PlaceCard } from './place-card';
import { PlaceFailure } from './place-window';

/** Whoever looks at the map is told of a place that is older: its owner may have gone on without a network. */
const NEW_MS = 2 * 60_000;

type LocationMessageProps = {
  location: SharedLocation;
  /** Ends an own one. */
  onStop: (() => Promise<void>) | undefined;
  caption: string;
  footer: ReactNode;
};

/** Where somebody is, as long as they share it. */
export function LocationMessage({ location, onStop, caption, footer }: LocationMessageProps) {
  return (
    <PlaceCard
      point={location}
      label={t('Геопозиция')}
      caption={caption}
      footer={footer}
      map={<LocationLayerMap point={location} />}
    >
      <Sharing location={location} onStop={onStop} />
    </PlaceCard>
  );
}

/**
 * PlaceCard puts its children in the message and again in the open window, so two of these can be
 * mounted at once, each with its own timer, notice and busy state.
 */
function Sharing({ location, onStop }: Pick<LocationMessageProps, 'location' | 'onStop'>) {
  // Drawn as minutes and seconds: 125 gives floor(125 / 60) = 2 and 125 % 60 = 5, padded to "05",
  // hence 2:05.
  const secondsLeft = useSecondsLeft(location);
  const isActive = secondsLeft > 0;
  // This is the state of the user's own device, so it matters only beside `onStop`: every state
  // but "tracking" is shown as paused while the sharing is active.
  const { state } = useLiveLocationStatus();
  const [notice, say] = useNotice();
  const { isBusy, run } = useTask();
  // The hook has to run on every drawing, so without `onStop` it is given undefined, and the
  // button that would use its result isn't drawn.
  const stop = useInnerPress(onStop && (() => void run(onStop, say)));
  return (
    <>
      <View style={styles.row}>
        <View style={styles.facts}>
          <SectionText style={looks.state}>
            {isActive
              ? t('Осталось {0}', [`${Math.floor(secondsLeft / 60)}:${String(secondsLeft % 60).padStart(2, '0')}`])
              : t(location.stoppedAt === undefined ? 'Время передачи истекло' : 'Передача остановлена')}
          </SectionText>
          <Accuracy metres={location.accuracy} />
          {isActive && onStop && state !== 'tracking' && (
            <SectionText style={looks.paused}>{t('Обновление геопозиции приостановлено.')}</SectionText>
          )}
          {isActive && !onStop && sharedTime() - location.updatedAt > NEW_MS && (
            <SectionText style={looks.old}>{t('Обновлено в {0}', [clockTime(location.updatedAt)])}</SectionText>
          )}
        </View>
        {isActive && onStop && (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={t('Перестать делиться')}
            aria-busy={isBusy}
            disabled={isBusy}
            {...stop}
            style={[styles.stop, isBusy && styles.faded]}
          >
            <StopSharingGlyph />
            <SectionText style={looks.stop}>{t('прекратить')}</SectionText>
          </Pressable>
        )}
      </View>
      <PlaceFailure notice={notice} />
    </>
  );
}

/** 0 once it has ended. */
function useSecondsLeft(location: SharedLocation): number {
  // Each `{}` is a new object and never equals the last one, so setting it always causes a
  // drawing.
  const [, draw] = useState({});
  const isActive = locationActive(location);
  // The first tick after the end draws with `isActive` false, and the cleanup then stops the
  // timer. An ended location starts none.
  useEffect(() => {
    if (!isActive) return;
    const timer = setInterval(() => draw({}), 1000);
    return () => clearInterval(timer);
  }, [isActive]);
  // Rounded up, so that 400 ms still count as 1 second: Sharing takes 0 for the end and would hide
  // the stop button too early.
  return isActive ? Math.ceil((location.expiresAt - sharedTime()) / 1000) : 0;
}

const looks = themedStyles(() => ({
  state: { fontSize: locationFontSize(14), fontWeight: '600', color: colors.ink },
  paused: { fontSize: locationFontSize(12), color: colors.red },
  old: { fontSize: locationFontSize(12), color: colors.muted },
  stop: { fontSize: locationFontSize(12), color: colors.blue },
}));

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(6) },
  facts: { flex: 1, gap: uiSize(2) },
  stop: { width: uiSize(84), minHeight: uiSize(52), alignItems: 'center', justifyContent: 'center' },
  faded: { opacity: 0.45 },
});
