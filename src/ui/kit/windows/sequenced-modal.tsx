import {
  type ComponentProps,
  type ComponentType,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { Modal, StatusBar } from 'react-native';
import { InsetsProvider, initialInsets } from '@/platform/window-frame';
import { useReducedMotion } from '../../theme/reduced-motion';
import { returnFocusInPlace, useFocusReturn } from '../keyboard/focus';
import { useBackKey } from './back-key';
import { WindowOrder } from './back-request';
import { coverChatWithMedia } from './chat-cover';
import { covered } from './covered';
import { ignoreClicksFromBefore } from './stray-clicks';

type PlatformModalProps = ComponentProps<typeof Modal>;
type RequestClose = PlatformModalProps['onRequestClose'];
export type BarStyle = 'light-content' | 'dark-content';

export type SequencedModalProps = PlatformModalProps & {
  /** Whether a running call is drawn inside this window while it is in front. */
  callOverlayHost?: boolean;
  /** What a window that reaches under the status bar needs there. */
  edgeToEdgeBarStyle?: BarStyle;
};

/** What draws a running call in the window in front. */
export type CallOverlay = {
  CallOverlayHost: ComponentType<{
    modal: boolean;
    active: boolean;
    barStyle: BarStyle | undefined;
    children: ReactNode;
  }>;
  /** False inside the call's own content. */
  useCallOverlayWindowEnabled: () => boolean;
  /** Gives back a handler that first closes a call shown over the window. */
  useCallOverlayRequestClose: (onRequestClose: RequestClose) => RequestClose;
};

let callOverlay: CallOverlay = {
  CallOverlayHost: ({ children }) => children,
  useCallOverlayWindowEnabled: () => true,
  useCallOverlayRequestClose: onRequestClose => onRequestClose,
};

/** Called once at start, before anything is drawn. Without it no window shows a call. */
export function provideCallOverlay(overlay: CallOverlay): void {
  callOverlay = overlay;
}

// Longer than any window takes to leave.
const LONGEST_EXIT_MS = 400;

let openings = 0;

/**
 * The window that every sheet, menu, dialog and viewer stands in: the system's own, which also covers the chat while it
 * is shown and carries a running call. It fills the screen, also behind the system's bars. Without `visible` it is shown.
 * `onDismiss` follows every closing, on every device.
 */
export function SequencedModal({
  callOverlayHost = true,
  edgeToEdgeBarStyle,
  children,
  visible = true,
  onRequestClose,
  onDismiss,
  animationType,
  ...rest
}: SequencedModalProps) {
  const { CallOverlayHost, useCallOverlayWindowEnabled, useCallOverlayRequestClose } = callOverlay;
  const isShown = visible !== false;
  const isHost = useCallOverlayWindowEnabled() && callOverlayHost;
  const requestClose = useCallOverlayRequestClose(onRequestClose);
  const barStyle = isShown ? edgeToEdgeBarStyle : undefined;
  const appliedBarStyle = useTwoFramesLater(barStyle);
  const wasOpen = useRef(false);
  const isOpen = isShown && (!barStyle || !!appliedBarStyle || wasOpen.current);
  const reportDismissal = useDismissal(isOpen, onDismiss);

  const order = useRef(0);
  if (isOpen && !wasOpen.current) order.current = ++openings;
  const tellWindow = useBackKey(isOpen ? order.current : undefined, isHost ? requestClose : onRequestClose);

  const isStill = useReducedMotion();
  const animation = useRef(animationType);
  // A browser that is given another animation halfway never ends the first one, and the window would stay in the way.
  if (wasOpen.current !== isOpen) {
    const wanted = appliedBarStyle ? (animationType ?? 'fade') : animationType;
    animation.current = appliedBarStyle === 'dark-content' ? 'none' : isStill && wanted === 'slide' ? 'fade' : wanted;
  }

  useLayoutEffect(() => {
    wasOpen.current = isOpen;
    if (!isOpen) return;
    returnFocusInPlace();
    ignoreClicksFromBefore();
    return ignoreClicksFromBefore;
  }, [isOpen]);
  useFocusReturn(isOpen);
  useLayoutEffect(() => (isShown ? coverChatWithMedia() : undefined), [isShown]);

  return (
    <>
      {barStyle && <StatusBar barStyle={barStyle} />}
      <Modal
        // A browser piles windows up as they were made: each opening makes a new one, which lies above the others.
        key={order.current}
        {...rest}
        {...(appliedBarStyle && { hardwareAccelerated: true })}
        statusBarTranslucent
        navigationBarTranslucent
        // A key pressed twice would act again in a window that is fading out.
        {...(!isOpen && covered)}
        visible={isOpen}
        animationType={animation.current}
        onRequestClose={tellWindow}
        onDismiss={reportDismissal}
      >
        <InsetsProvider initialMetrics={initialInsets}>
          <WindowOrder value={order.current}>
            {isHost ? (
              <CallOverlayHost modal active={isShown} barStyle={edgeToEdgeBarStyle}>
                {children}
              </CallOverlayHost>
            ) : (
              children
            )}
          </WindowOrder>
        </InsetsProvider>
      </Modal>
    </>
  );
}

/** `value`, two frames after it was asked for; the one before it stays until then. */
function useTwoFramesLater<Value>(value: Value): Value | undefined {
  const [applied, setApplied] = useState<Value>();
  useEffect(() => {
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setApplied(value));
    });
    return () => cancelAnimationFrame(frame);
  }, [value]);
  return applied;
}

/** Android never says that a window is gone: then its closing is reported after the time that leaving takes. */
function useDismissal(isOpen: boolean, onDismiss: (() => void) | null | undefined): () => void {
  const latest = useRef(onDismiss);
  const isDue = useRef(false);
  const [report] = useState(() => () => {
    if (!isDue.current) return;
    isDue.current = false;
    latest.current?.();
  });
  useLayoutEffect(() => {
    latest.current = onDismiss;
  });
  useEffect(() => {
    if (isOpen) {
      return () => {
        isDue.current = true;
      };
    }
    if (!isDue.current) return;
    const timer = setTimeout(report, LONGEST_EXIT_MS);
    return () => {
      clearTimeout(timer);
      isDue.current = false;
    };
  }, [isOpen, report]);
  return report;
}
