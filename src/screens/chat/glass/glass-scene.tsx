/*
 * Lays out a chat as a backdrop with its bars above, and moves both together for a swipe back. A
 * row takes the slide from the context, calls `begin`, and steers with the handle it gets: `move`,
 * then `finish` or `cancel`. One slide lives as long as the scene and holds one gesture at a time.
 * The keyboard, the media viewer, a new touch or leaving the app put it back to rest.
 */
import { createContext, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { appState } from '@/platform/app-state';
import { keyboard } from '@/platform/keyboard';
import { windowSize } from '@/platform/window-size';
import { type BackGesture, ChatBackGesture } from '@/screens/message/press/back-gesture';
import { useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { useReducedMotion } from '@/ui/theme/reduced-motion';

const LEAVE_MS = 160;
const RETURN_MS = 120;

/** The view that draws the backdrop of the chat. */
export const ChatGlassTarget = createContext<RefObject<View | null> | null>(null);

type ChatGlassSceneProps = {
  /** What lies behind the bars: the wallpaper and the timeline. */
  backdrop: ReactNode;
  children?: ReactNode;
  /** How far the backdrop reaches above the scene. */
  topInset?: number;
};

/** A whole chat, which slides away under the finger that swipes back. */
export function ChatGlassScene({ backdrop, children, topInset = 0 }: ChatGlassSceneProps) {
  const target = useRef<View>(null);
  const isStill = useReducedMotion();
  const [isMoving, setMoving] = useState(false);
  // Made once, so the context value stays the same and a moving chat doesn't draw its consumers
  // again.
  const [slide] = useState(() => createSlide(setMoving));
  // Copied on each render, as `finish` reads it only when the finger lets go.
  slide.isStill = isStill;
  const isViewerOpen = useMediaViewerVisible();
  // biome-ignore lint/correctness/useExhaustiveDependencies: what opens over the chat finds it at rest
  useEffect(() => slide.reset(), [slide, isViewerOpen]);
  useEffect(() => {
    const endings = [
      keyboard.watch(top => top !== null && slide.reset()),
      appState.watch(state => state !== 'active' && slide.reset()),
    ];
    return () => {
      for (const end of endings) end();
      slide.reset();
    };
  }, [slide]);
  return (
    <ChatBackGesture.Provider value={slide}>
      <ChatGlassTarget.Provider value={target}>
        <Animated.View
          onStartShouldSetResponderCapture={() => {
            // Runs before the children get the touch. False leaves the touch to them.
            slide.reset();
            return false;
          }}
          style={[styles.scene, isMoving && { transform: [{ translateX: slide.offset }] }]}
        >
          <View ref={target} style={[StyleSheet.absoluteFill, { top: -topInset }]}>
            {backdrop}
          </View>
          {children}
        </Animated.View>
      </ChatGlassTarget.Provider>
    </ChatBackGesture.Provider>
  );
}

function createSlide(setMoving: (isMoving: boolean) => void) {
  const offset = new Animated.Value(0);
  // The token of the gesture under way, undefined at rest.
  let current: object | undefined;
  const slide = {
    offset,
    isStill: false,
    // Clears the token before it stops the animation: stopping calls `end` with `finished` false,
    // which must find itself outdated.
    reset() {
      if (!current) return;
      current = undefined;
      offset.stopAnimation();
      offset.setValue(0);
      setMoving(false);
    },
    begin(): BackGesture {
      slide.reset();
      const own = {};
      current = own;
      setMoving(true);
      /** A handle of an earlier gesture moves nothing. */
      const ifCurrent = (work: () => void) => {
        if (current === own) work();
      };
      return {
        // Only to the right: a `dx` of 45 shifts by 45, one of -30 by 0.
        move: dx => ifCurrent(() => offset.setValue(Math.max(0, dx))),
        cancel: () => ifCurrent(slide.reset),
        finish: (commit, done) =>
          ifCurrent(() => {
            // Back at rest before `done` runs. An interrupted slide or one without `commit` never
            // calls `done`.
            const end = (finished: boolean) =>
              ifCurrent(() => {
                slide.reset();
                if (finished && commit) done();
              });
            if (slide.isStill) return end(true);
            Animated.timing(offset, {
              toValue: commit ? windowSize().width : 0,
              duration: commit ? LEAVE_MS : RETURN_MS,
              useNativeDriver: true,
            }).start(({ finished }) => end(finished));
          }),
      };
    },
  };
  return slide;
}

const styles = StyleSheet.create({ scene: { flex: 1, minHeight: 0 } });
