import { type ReactNode, type Ref, useMemo, useRef } from 'react';
import type { StyleProp, View, ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import {
  LONG_PRESS_MS,
  MessageMediaActionContext,
  type MessageMediaActions,
} from '@/screens/media/playback/media-actions';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { useCancelBackgroundHold } from '@/ui/kit/people/background-hold';
import { rowButton } from './row-button';
import { SwipeReply } from './swipe-reply';

type MessageInteractionProps = {
  /** Gets the view of the message alone. */
  ref?: Ref<View> | undefined;
  children?: ReactNode;
  /** Opens the menu of the message, or selects it; gets what shows its medium full screen, if anything does. */
  onOpen: (preview?: () => void) => void;
  selecting: boolean;
  selected: boolean;
  onShortPress?: (() => void) | undefined;
  onReply?: (() => void) | undefined;
  onExit?: (() => void) | undefined;
  style?: StyleProp<ViewStyle>;
};

/** The row of a message as something to press, hold and swipe. */
export function MessageInteraction({
  ref,
  children,
  onOpen,
  selecting,
  selected,
  onShortPress,
  onReply,
  onExit,
  style,
}: MessageInteractionProps) {
  const cancelHold = useCancelBackgroundHold();
  const isHeld = useRef(false);
  const preview = useRef<(() => void) | null>(null);
  const open = useSteadyHandler(() => {
    isHeld.current = true;
    onOpen(preview.current ?? undefined);
  });
  const beginPress = useSteadyHandler(() => {
    cancelHold();
    isHeld.current = false;
  });
  const actions = useMemo<MessageMediaActions>(
    () => ({ open, preview, selecting, beginPress, suppressShort: () => isHeld.current }),
    [open, selecting, beginPress],
  );

  const press = () => {
    if (selecting) open();
    else if (!isHeld.current) onShortPress?.();
  };
  // Also while messages are being selected: else the whole row would be made anew.
  return (
    <SwipeReply
      ref={ref}
      style={style}
      onReply={selecting ? undefined : onReply}
      onExit={selecting ? undefined : onExit}
      allowSwipe={() => !isHeld.current}
    >
      <MessageMediaActionContext.Provider value={actions}>
        <PlainPress
          {...rowButton(open, t(selecting ? 'Выбрать сообщение' : 'Действия с сообщением'))}
          accessibilityState={{ selected }}
          accessibilityActions={[{ name: 'longpress', label: t('Действия с сообщением') }]}
          onAccessibilityAction={open}
          onPressIn={beginPress}
          onPress={press}
          delayLongPress={LONG_PRESS_MS}
          onLongPress={selecting ? undefined : open}
        >
          {children}
        </PlainPress>
      </MessageMediaActionContext.Provider>
    </SwipeReply>
  );
}
