/*
 * One button with two tasks: it sends the text, or starts and steers a recording. A touch passes
 * its beginning, movement and release on to a gesture object, which reads the newest props through
 * a ref. A key goes through the same gesture, but all at once when pressed. Being disabled or
 * leaving the app settles the gesture, while a second finger or unmounting cancels it.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type GestureResponderEvent, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { appState } from '@/platform/app-state';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors } from '@/ui/theme/themed-styles';
import { createComposerGesture } from './composer-gesture';
import { keyPress } from './key-press';
import { RecordingPulse } from './recording-pulse';

const SIZE = chatUiSize(44);
/** The finger has slid away when it is that far beside the button. */
const AWAY = chatUiSize(18);

type ComposerActionButtonProps = {
  /** There is a text to send. */
  hasText: boolean;
  starting: boolean;
  listening: boolean;
  paused: boolean;
  processing: boolean;
  disabled: boolean;
  onStart: () => void;
  onStop: () => void;
  onCancel: () => void;
  onSend: () => void;
  /**
   * The text was sent with a key: the focus stands on what records from now on. Not called on a phone, where a field that gets
   * the focus opens the keyboard.
   */
  onKeySent?: () => void;
};

/** Sends the text of a composer, or records while the field is empty. */
export function ComposerActionButton(props: ComposerActionButtonProps) {
  const { hasText, starting, listening, paused, processing } = props;
  const isRecording = starting || listening;
  // Text alone doesn't make it a send button: while something records or is processed, it stays a
  // microphone.
  const sends = hasText && !isRecording && !processing;
  const isOff = props.disabled || processing;
  const latest = useRef({ ...props, isRecording });
  // Has no list of dependencies, so it runs after each render, before the browser paints. The
  // gesture, made just once, would otherwise keep acting on the first props.
  useLayoutEffect(() => {
    latest.current = { ...props, isRecording };
  });
  const [gesture] = useState(() => createComposerGesture(() => latest.current));
  const [isPressed, setPressed] = useState(false);
  // Remembered from the key's press to its release, because the sent text may have left the field
  // by then and `sends` with it.
  const isKeySent = useRef(false);
  /** Where the button begins on the page. */
  const corner = useRef({ x: 0, y: 0 });
  // Both directions must fit. Before scaling, a button of 44 with 18 around it counts places from
  // -18 to 62 as within, and with 0 around it only those from 0 to 44.
  const isWithin = ({ nativeEvent: { pageX, pageY } }: GestureResponderEvent, around: number) =>
    [pageX - corner.current.x, pageY - corner.current.y].every(place => place >= -around && place <= SIZE + around);

  const drop = useSteadyHandler(() => {
    gesture.cancel();
    setPressed(false);
  });
  // What becomes of the recording then is not the finger's.
  const leave = useSteadyHandler(() => {
    gesture.settle();
    setPressed(false);
  });
  // A finger may still be down when the button is turned off, so its press has to be ended from
  // here.
  useEffect(() => {
    if (isOff) leave();
  }, [isOff, leave]);
  useEffect(() => appState.watch(state => state !== 'active' && leave()), [leave]);
  useEffect(() => gesture.cancel, [gesture]);

  // Where the finger is matters for sending alone: slid off the button, the text stays unsent. For
  // a recording the gesture is told false in either case.
  const lift = (inside: boolean) => {
    setPressed(false);
    gesture.release(inside && !isOff && sends);
  };
  // A key can't slide away, so text is sent right on the press, and a recording is detached at
  // once to go on without the key being held.
  const press = () => {
    if (isOff) return;
    gesture.begin(sends);
    if (sends) gesture.release(true);
    else gesture.detach();
    gesture.settle();
    isKeySent.current = sends;
  };
  // Waits for the key to come up: if the focus moved while it was down, its release would land on
  // another element.
  const liftKey = () => {
    if (isKeySent.current) props.onKeySent?.();
    isKeySent.current = false;
  };
  const isBlue = sends || listening;
  return (
    <View
      role="button"
      aria-label={t(labelOf(props, sends))}
      {...hintProps(
        sends ? undefined : t('Уведите палец, чтобы продолжить без удержания. Нажмите микрофон для паузы.'),
      )}
      aria-disabled={isOff}
      {...keyPress(press, liftKey)}
      onStartShouldSetResponder={() => !isOff}
      onResponderGrant={({ nativeEvent }) => {
        // Several fingers at once begin nothing.
        if (nativeEvent.touches.length > 1) return;
        // Later on, a phone tells the place on whatever lies under the finger then.
        corner.current = { x: nativeEvent.pageX - nativeEvent.locationX, y: nativeEvent.pageY - nativeEvent.locationY };
        setPressed(true);
        gesture.begin(sends);
      }}
      onResponderStart={({ nativeEvent }) => {
        // A finger added later ends what the first one began.
        if (nativeEvent.touches.length > 1) drop();
      }}
      onResponderMove={event => {
        // Sliding away frees a recording from the finger. It means nothing for a send, where the
        // place counts at the release.
        if (sends || !gesture.active() || isWithin(event, AWAY)) return;
        setPressed(false);
        gesture.detach();
      }}
      onResponderRelease={event => lift(isWithin(event, 0))}
      onResponderTerminationRequest={() => !gesture.active()}
      onResponderTerminate={() => lift(false)}
      style={[styles.area, isOff && styles.off]}
    >
      <RecordingPulse active={(isPressed || listening) && !paused && !sends && !isOff} />
      <View
        style={[
          styles.button,
          {
            backgroundColor: isBlue ? colors.blue : colors.composer,
            borderColor: isBlue ? colors.blue : colors.composerBorder,
          },
          isPressed && styles.pressed,
        ]}
      >
        {sends ? (
          <Icon name="send" size={23} color="#ffffff" />
        ) : (
          <Icon name="mic" size={29} color={listening ? '#ffffff' : colors.composerInk} />
        )}
      </View>
    </View>
  );
}

/**
 * The order decides: processing hides all else, and `paused` is asked last, so it names the button
 * only when nothing is listening. The texts are keys for `t`, which the caller applies.
 */
function labelOf({ processing, listening, paused }: ComposerActionButtonProps, sends: boolean): string {
  if (processing) return 'Отправка голосового сообщения';
  if (sends) return 'Отправить';
  if (listening) return 'Приостановить запись';
  return paused ? 'Продолжить аудиозапись' : 'Записать голосовое сообщение';
}

/**
 * With `box-only` outside and `none` inside, a touch lands on the outer view and not on the icon,
 * so the place within it gives the true corner. `touchAction: 'none'` keeps a browser from
 * scrolling with a finger that slides away.
 */
const styles = StyleSheet.create({
  area: {
    width: SIZE,
    height: SIZE,
    borderRadius: SIZE / 2,
    pointerEvents: 'box-only',
    userSelect: 'none',
    cursor: 'pointer',
    touchAction: 'none',
  } as object,
  off: { opacity: 0.4 },
  button: {
    width: SIZE,
    height: SIZE,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: SIZE / 2,
    pointerEvents: 'none',
  },
  pressed: { transform: [{ scale: 0.94 }] },
});
