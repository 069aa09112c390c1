import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import { Keyboard, StyleSheet, View } from 'react-native';
import { InsetsContext, initialInsets } from '@/platform/window-frame';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import type { BarStyle, CallOverlay } from '@/ui/kit/windows/sequenced-modal';
import { Unasked } from '@/ui/kit/windows/unasked';
import { entryLock, isEntryHidden } from '../entry-lock/entry-lock';
import { LockableWindow } from '../entry-lock/lockable-window';
import { CallOverlayHostState } from './call-overlay-hosts';

/** What is seen of a running call: all of it, or the strip above the app and the small picture. */
export type CallPieces = {
  readonly banner?: ReactNode;
  readonly mini?: ReactNode;
  readonly fullCall?: ReactNode;
  readonly onFullCallRequestClose: () => void;
};

const Overlay = createContext<(CallPieces & { readonly hosts: CallOverlayHostState }) | undefined>(undefined);
const Depth = createContext(0);
const InsideCall = createContext(false);

const noHosts = new CallOverlayHostState();

/** Keeps what is seen of the call for the windows below it. */
export function CallOverlayProvider({ children, pieces }: { children: ReactNode; pieces: CallPieces }) {
  const [hosts] = useState(() => new CallOverlayHostState());
  const overlay = useMemo(() => ({ ...pieces, hosts }), [pieces, hosts]);
  return <Overlay.Provider value={overlay}>{children}</Overlay.Provider>;
}

/** Draws `children` with whether a window stands open that shows the whole call by itself. */
export function CallOverlayRootPresentation({ children }: { children: (hasModal: boolean) => ReactNode }) {
  const { subscribe, hasModal } = useContext(Overlay)?.hosts ?? noHosts;
  return children(useSyncExternalStore(subscribe, hasModal));
}

/** Stands around the call itself: its own windows show no call. */
export function CallOverlayCallContent({ children }: { children: ReactNode }) {
  return (
    <InsideCall.Provider value={true}>
      <Unasked>{children}</Unasked>
    </InsideCall.Provider>
  );
}

type CallOverlayHostProps = {
  modal?: boolean;
  active?: boolean;
  barStyle?: BarStyle | undefined;
  children: ReactNode;
};

/** The content of one window, with what belongs there of the call. */
export function CallOverlayHost({ modal = false, active = true, barStyle, children }: CallOverlayHostProps) {
  const overlay = useContext(Overlay);
  const depth = useContext(Depth) + (modal ? 1 : 0);
  const insets = useContext(InsetsContext) ?? initialInsets.insets;
  const [token] = useState(() => ({}));
  const hosts = overlay?.hosts ?? noHosts;
  useLayoutEffect(() => {
    if (active && hosts !== noHosts) return hosts.register(token, modal, depth);
  }, [active, hosts, token, modal, depth]);
  const isTop = useSyncExternalStore(hosts.subscribe, hosts.top) === token;
  const { mini, fullCall } = (isTop && overlay) || {};
  // Also below other windows: what stands there would jump into its place.
  const banner = overlay?.banner;
  const isCovered = modal && fullCall !== undefined;
  useEffect(() => {
    if (isCovered) Keyboard.dismiss();
  }, [isCovered]);

  const hasBanner = banner !== undefined && !isCovered;
  const innerInsets = useMemo(() => (hasBanner ? { ...insets, top: 0 } : insets), [hasBanner, insets]);
  const content = (
    <View {...(isCovered && covered)} style={[styles.fill, isCovered && coveredStyle, isCovered && styles.hidden]}>
      {hasBanner && (
        <View {...(!isTop && covered)} style={modal && [barStyle && BEHIND_BAR[barStyle], { paddingTop: insets.top }]}>
          {banner}
        </View>
      )}
      <View style={[styles.fill, hasBanner && styles.clipped]}>
        <InsetsContext.Provider value={innerInsets}>
          <Depth.Provider value={depth}>{children}</Depth.Provider>
        </InsetsContext.Provider>
        {mini !== undefined && !isCovered && <View style={styles.mini}>{mini}</View>}
      </View>
    </View>
  );
  return (
    <View style={styles.fill}>
      {modal ? <LockableWindow>{content}</LockableWindow> : content}
      {isCovered && (
        <View aria-modal style={styles.full}>
          {fullCall}
        </View>
      )}
    </View>
  );
}

/** What every window of the kit has around its content. */
export const callOverlay: CallOverlay = {
  CallOverlayHost,
  useCallOverlayWindowEnabled: () => !useContext(InsideCall),
  useCallOverlayRequestClose(onRequestClose) {
    const overlay = useContext(Overlay);
    return event => {
      if (overlay?.fullCall !== undefined && overlay.hosts.hasModal()) overlay.onFullCallRequestClose();
      // The way back would change what nobody may see now.
      else if (!isEntryHidden(entryLock())) onRequestClose?.(event);
    };
  },
};

/** What the window itself would have there, now that it begins below the strip. */
const BEHIND_BAR = StyleSheet.create({
  'light-content': { backgroundColor: '#000' },
  'dark-content': { backgroundColor: '#fff' },
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  clipped: { overflow: 'hidden' },
  hidden: { opacity: 0 },
  mini: { ...StyleSheet.absoluteFill, zIndex: 10_000, pointerEvents: 'box-none' },
  full: { ...StyleSheet.absoluteFill, zIndex: 30_000 },
});
