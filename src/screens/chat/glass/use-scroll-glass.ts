import { useEffect, useState } from 'react';
import { Animated } from 'react-native';
import { createChatScrollActivity, type GlassState } from './scroll-activity';

const FADE_MS = 140;
const FADED = 0.35;

/** What the bars of a chat do while its timeline is scrolled. */
export function useChatScrollGlass(isEnabled: boolean) {
  const [state, setState] = useState<GlassState>({ isActive: false, isBottomHidden: false });
  const [activity] = useState(() => createChatScrollActivity(setState));
  useEffect(() => {
    if (!isEnabled) activity.reset();
  }, [activity, isEnabled]);
  return {
    isActive: isEnabled && state.isActive,
    isBottomHidden: isEnabled && state.isBottomHidden,
    onScroll: activity.scroll,
    onUserScroll: activity.userScroll,
  };
}

/** Opaque, and faded while `isFaded`. */
export function useGlassOpacity(isFaded: boolean): Animated.Value {
  const [opacity] = useState(() => new Animated.Value(1));
  useEffect(() => {
    const fade = Animated.timing(opacity, {
      toValue: isFaded ? FADED : 1,
      duration: FADE_MS,
      useNativeDriver: true,
    });
    fade.start();
    return () => fade.stop();
  }, [opacity, isFaded]);
  return opacity;
}
