import { useContext, useEffect } from 'react';
import type { GestureResponderEvent, PressableProps } from 'react-native';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { LONG_PRESS_MS, MessageMediaActionContext } from './media-actions';

type InnerPress = Pick<PressableProps, 'onPressIn' | 'onPress' | 'delayLongPress' | 'onLongPress'>;

/** How a control inside a message takes a finger: a tap is its own, a long press opens the menu of the message. */
export function useInnerPress(tap: (() => void) | undefined): InnerPress {
  const message = useContext(MessageMediaActionContext);
  const press = (event: GestureResponderEvent) => {
    event.stopPropagation();
    if (message?.selecting) message.open();
    else if (!message?.suppressShort()) tap?.();
  };
  return {
    onPressIn: message?.beginPress,
    onPress: press,
    delayLongPress: LONG_PRESS_MS,
    onLongPress: message && !message.selecting ? message.open : undefined,
  };
}

/** Lets the menu of the message open its medium, while there is one. */
export function useMediaOpener(open: (() => void) | undefined): void {
  const slot = useContext(MessageMediaActionContext)?.preview;
  const steady = useSteadyHandler(() => open?.());
  const canOpen = open !== undefined;
  useEffect(() => {
    if (!slot || !canOpen) return;
    slot.current = steady;
    return () => {
      if (slot.current === steady) slot.current = null;
    };
  }, [slot, steady, canOpen]);
}
