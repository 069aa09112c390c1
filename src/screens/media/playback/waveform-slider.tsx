/*
 * Turns touches and keys on the bars into seconds, and draws how much was heard. Two nested views
 * feed one scrubber: the inner one begins each touch, and the outer one takes it over when it has
 * become a drag. The scrubber answers with a place from 0 to 1, which is multiplied by the
 * duration. `isTakenOver` records the handover, so that the inner view's loss of the touch doesn't
 * cancel the drag.
 */
import { useContext, useEffect, useRef, useState } from 'react';
import { type GestureResponderEvent, StyleSheet } from 'react-native';
import { within } from '@/basics/within';
import { t } from '@/core/i18n/language';
import type { VoiceWaveform } from '@/model/letters/voice-waveform';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Path, Svg } from '@/ui/kit/icons/svg';
import { PlainTouch } from '@/ui/kit/light/plain-touch';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { colors } from '@/ui/theme/themed-styles';
import { voiceTime } from '../recording/voice-time';
import { MessageMediaActionContext } from './media-actions';
import { stepKeys } from './step-keys';
import { useTouchedWidth } from './touched-width';
import { createNativeVoiceScrubber } from './voice-scrubber';

const STEP_SECONDS = 5;
/** In the units of the drawing. */
const BAR_STEP = 4;
const HEIGHT = 24;

type WaveformSliderProps = {
  waveform: VoiceWaveform;
  position: number;
  duration: number;
  disabled: boolean;
  onSeek: (seconds: number) => void;
};

/** The bars of a recording, coloured as far as it was heard. A finger on them moves the place. */
export function WaveformSlider({ waveform, position, duration, disabled, onSeek }: WaveformSliderProps) {
  const message = useContext(MessageMediaActionContext);
  const excludeSwipe = useExcludeSwipeReply();
  const [measuring, widthOf] = useTouchedWidth();
  // The scrubber is made once and keeps this handler for good, so it must see the present
  // `disabled` and `duration`. Place 0.25 of ten seconds becomes 2.5.
  const seekTo = useSteadyHandler((place: number) => {
    if (!disabled) onSeek(place * duration);
  });
  const hold = useSteadyHandler(() => message?.open());
  const [scrubber] = useState(() => createNativeVoiceScrubber({ onSeek: seekTo, onHold: hold }));
  // Stops a running hold timer too, which would otherwise open the menu of a message that has left
  // the screen.
  useEffect(() => scrubber.cancel, [scrubber]);
  const isTakenOver = useRef(false);
  const follow = {
    onResponderMove: (event: GestureResponderEvent) => scrubber.move(pointOf(event)),
    onResponderRelease: scrubber.end,
  };
  // Stays within the recording: from 8 of 10 seconds a step forward leads to 10, from 3 a step
  // back leads to 0.
  const step = (direction: 1 | -1) => {
    if (!disabled) onSeek(within(position + direction * STEP_SECONDS, 0, duration));
  };
  return (
    // A phone's list scrolls under whoever has the touch from its start. So the slider takes taps, and this view the drags.
    <PlainTouch
      {...follow}
      onMoveShouldSetResponder={event => {
        // The question comes with the movement itself, so the scrubber has to hear of it before it
        // can say whether this is a drag.
        scrubber.move(pointOf(event));
        isTakenOver.current = scrubber.isDragging();
        return isTakenOver.current;
      }}
      // This answer is what holds back the list.
      onResponderGrant={() => true}
      onResponderTerminationRequest={() => false}
      onResponderTerminate={scrubber.cancel}
      // While messages are being selected, the row has all touches.
      style={[styles.area, message?.selecting && styles.untouchable]}
    >
      <PlainTouch
        role="slider"
        aria-label={t('Голосовое сообщение')}
        aria-disabled={disabled}
        aria-valuemin={0}
        aria-valuemax={Math.ceil(duration)}
        aria-valuenow={Math.floor(position)}
        aria-valuetext={`${voiceTime(position)} / ${voiceTime(duration)}`}
        {...stepKeys(step)}
        {...measuring}
        {...follow}
        onStartShouldSetResponder={() => true}
        onResponderGrant={event => {
          message?.beginPress();
          excludeSwipe?.();
          // Left over from an earlier drag, a true here would give this touch away to whoever asks
          // and skip its cancelling.
          isTakenOver.current = false;
          // The page place less the place within the slider is its left edge: 130 on the page and
          // 30 inside give 100. Moves are then measured from there, in page coordinates.
          scrubber.begin(pointOf(event), event.nativeEvent.pageX - event.nativeEvent.locationX, widthOf(event));
        }}
        onResponderTerminationRequest={event => {
          // A fast finger is asked for by the row before it has moved here.
          scrubber.move(pointOf(event));
          // Before a drag, anyone may have the touch, so the list can scroll. During one, only the
          // outer view gets it, having set `isTakenOver` just before.
          return isTakenOver.current || !scrubber.isDragging();
        }}
        onResponderTerminate={() => isTakenOver.current || scrubber.cancel()}
        style={styles.slider}
      >
        <Bars waveform={waveform} played={duration ? position / duration : 0} />
      </PlainTouch>
    </PlainTouch>
  );
}

function Bars({ waveform, played }: { waveform: VoiceWaveform; played: number }) {
  // A loudness of 0 still gives a bar of 3, and 1 gives 22 of the 24 units. Half of what remains
  // goes above the bar, which centres it.
  const bars = waveform.map((loudness, index) => {
    const height = 3 + 19 * loudness;
    return `M${BAR_STEP * index + 2} ${(HEIGHT - height) / 2}v${height}`;
  });
  // A bar is coloured once its middle has been passed. Of four bars at half time, the first two
  // are, with middles at 0.125 and 0.375, but not the third at 0.625.
  const heard = bars.filter((_, index) => (index + 0.5) / bars.length <= played);
  const line = { stroke: colors.blue, strokeWidth: 2.5, strokeLinecap: 'round' } as const;
  return (
    <Svg
      width="100%"
      height={chatUiSize(22)}
      viewBox={`0 0 ${BAR_STEP * bars.length} ${HEIGHT}`}
      preserveAspectRatio="none"
      style={styles.untouchable}
      aria-hidden
    >
      <Path d={bars.join('')} strokeOpacity={0.3} {...line} />
      <Path d={heard.join('')} {...line} />
    </Svg>
  );
}

/**
 * Page coordinates mean the same in both views, unlike those within a view, so a drag goes on
 * evenly after the handover.
 */
function pointOf({ nativeEvent: { pageX, pageY, touches } }: GestureResponderEvent) {
  return { x: pageX, y: pageY, fingers: touches.length };
}

/**
 * `untouchable` on the drawing keeps the slider itself the target, which the reckoning of its left
 * edge depends on. In a browser, `pan-y` leaves scrolling up and down to the page and sideways
 * movement to the slider.
 */
const styles = StyleSheet.create({
  area: { flex: 1 },
  slider: {
    height: chatUiSize(44),
    justifyContent: 'center',
    touchAction: 'pan-y',
    cursor: 'pointer',
  } as object,
  untouchable: { pointerEvents: 'none' },
});
