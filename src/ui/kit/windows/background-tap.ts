import { useEffect, useRef } from 'react';
import type { GestureResponderEvent, GestureResponderHandlers } from 'react-native';
import { createListeners } from '@/basics/listeners';
import { useSteadyHandler } from '../hooks/steady-handler';
import { useBackRequest } from './back-request';

/** How far a finger may slip and still tap. */
const SLIP = 8;

const backgroundDismissListeners = createListeners();

/** While `active`, a tap on an empty part of the screen calls `onDismiss`, and so does the device's “back”. */
export function useBackgroundDismiss(active: boolean, onDismiss: () => void): void {
  const dismiss = useSteadyHandler(onDismiss);
  useBackRequest(active, dismiss);
  useEffect(() => (active ? backgroundDismissListeners.add(dismiss) : undefined), [active, dismiss]);
}

type Tap = { x: number; y: number; isCancelled: boolean };

/** The touch handlers of the view around the whole app: they get only what nothing else on the screen takes. */
export function useNativeBackgroundTap(): GestureResponderHandlers {
  const tap = useRef<Tap | null>(null);
  const follow = ({ nativeEvent }: GestureResponderEvent) => {
    const current = tap.current;
    if (!current) return;
    const distance = Math.hypot(nativeEvent.pageX - current.x, nativeEvent.pageY - current.y);
    if (nativeEvent.touches.length > 1 || distance > SLIP) current.isCancelled = true;
  };
  return {
    onStartShouldSetResponder: () => backgroundDismissListeners.size > 0,
    onResponderGrant({ nativeEvent }) {
      const { pageX: x, pageY: y, touches } = nativeEvent;
      tap.current = { x, y, isCancelled: touches.length > 1 };
    },
    // Another finger lands.
    onResponderStart: follow,
    onResponderMove: follow,
    onResponderRelease(event) {
      follow(event);
      const isTap = tap.current?.isCancelled === false;
      tap.current = null;
      if (isTap) backgroundDismissListeners.notify();
    },
    onResponderTerminationRequest: () => true,
    onResponderTerminate() {
      tap.current = null;
    },
  };
}
