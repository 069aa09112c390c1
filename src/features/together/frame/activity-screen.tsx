import { type ReactNode, type RefObject, useMemo, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { InsetsProvider, useInsets, useWindowSize } from '@/platform/window-frame';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { isShown, SheetOverlay } from '@/ui/kit/windows/native-sheet';
import { TogetherBackSurface } from '@/ui/kit/windows/swipe-back';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { activityFrame } from './activity-frame';
import { ActivityScreenContext, useActivityHost, useHeld } from './activity-host';
import { ActivityLayoutContext, activityLayout, activityNavigationGeometry } from './activity-layout';
import { type ActivityService, dressedActivity, useActivityAppearance } from './activity-styles';
import { ActivityChrome } from './chrome';
import { activityLooks } from './looks/activity-looks';
import { ThemeMenu, UpdatesPanel } from './panels';
import { ActivityCanvas, ActivityFrameContext, ActivityPlate } from './plates';

export type ActivityScreenProps = {
  service: ActivityService;
  /** Leaves the activity: nothing inside of it is left to close. */
  onBack: () => void;
  children?: ReactNode;
  /** Something is being saved: nobody leaves meanwhile. */
  busy?: boolean;
  /** The page that is shown, by which the head is drawn. Pages inside can say it themselves: `useActivityHeading`. */
  scene?: string;
  /** What the page is called, where its head says that. */
  title?: string;
  /** The page from which an activity is begun. */
  entry?: boolean;
  /** A photo or a film fills the screen. */
  mediaViewer?: boolean;
  /** What the bell in the head shows, unless a page answers it. */
  updates?: ReactNode;
  /** Lies over the page. */
  overlay?: ReactNode;
  onOverlayClose?: () => void;
  /** Gets what goes one step back, for whoever hears the device's “back”. */
  backRef?: RefObject<(() => void) | null>;
};

/** The room of an activity, in its look: the head, and below it the pages. */
export function ActivityScreen(props: ActivityScreenProps) {
  return (
    <InsetsProvider>
      <Room {...props} />
    </InsetsProvider>
  );
}

/** An activity over whatever opened it. */
export function ActivityWindow(props: ActivityScreenProps) {
  const { barStyle } = useActivityAppearance(props.service);
  const back = useRef<(() => void) | null>(null);
  const close = useSteadyHandler(() => {
    if (back.current) back.current();
    else if (!props.busy) props.onBack();
  });
  return (
    <TogetherToolModal edgeToEdgeBarStyle={props.mediaViewer ? 'light-content' : barStyle} onRequestClose={close}>
      <ActivityScreen {...props} backRef={back} />
    </TogetherToolModal>
  );
}

/** The pages stand in a column no wider than this. */
const WIDEST = 620;
/** In the look of types its titles stand in the head, but for these pages. */
const titled = ['form', 'board', 'mine', 'complete', 'example', 'release'];

function Room(props: ActivityScreenProps) {
  const { service, onBack, children, busy = false, entry, mediaViewer = false, updates, overlay, backRef } = props;
  useLanguage();
  const { id } = useActivityAppearance(service);
  const look = activityLooks[id];
  const insets = useInsets();
  const window = useWindowSize();
  const viewport = useComposerViewport();
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [panel, setPanel] = useState<'menu' | 'feed'>();
  const { host, heading, overlay: nested } = useActivityHost();

  const scene = props.scene ?? heading?.scene ?? (entry ? 'audience' : undefined);
  const frame = activityFrame(id, scene);
  const width = size.width || window.width;
  const height = size.height || window.height;
  const column = Math.min(WIDEST, Math.max(1, width - insets.left - insets.right));
  const isCollapsed = mediaViewer && !look.isAboveMedia;
  const { navigation, layout } = useMemo(() => {
    const { w, h, body } = frame;
    const scale = column / w;
    const points = activityNavigationGeometry(frame, scale, insets.top, isCollapsed);
    const shift = points.at(-1)!.target - body * scale;
    return {
      navigation: points,
      layout: activityLayout(column, w, h, body, shift, insets.top, height, insets.bottom),
    };
  }, [frame, column, height, insets.top, insets.bottom, isCollapsed]);

  const hasOverlay = isShown(overlay);
  const layer = panel ?? (nested ? 'nested' : hasOverlay ? 'overlay' : 'base');
  const isCovered = layer !== 'base';
  const back = useSteadyHandler(() => {
    if (panel) setPanel(undefined);
    else if (nested) nested.close();
    else if (hasOverlay) props.onOverlayClose?.();
    else if (!busy && !host.back.current?.()) onBack();
  });
  useHeld(backRef, back);
  const closeMenu = () => setPanel(known => (known === 'menu' ? undefined : known));
  const openUpdates = () => {
    if (host.updates.current) host.updates.current();
    else if (isShown(updates)) setPanel('feed');
  };

  const activity = dressedActivity(service);
  const name = t(activity.name);
  const together = t('Вместе');
  const words = {
    rivu: 'Rivu',
    together,
    rivuTogether: `Rivu · ${together}`,
    service: name,
    nav: props.title ?? name,
    roleTitle: (titled.includes(scene ?? '') && heading?.title) || name,
  };
  const side = (width - column) / 2;
  const tilt = (insets.left - insets.right) / 2;
  const ground = isCollapsed ? '#161515' : look.ground;
  return (
    <ActivityScreenContext.Provider value={host}>
      <ActivityFrameContext.Provider value={frame}>
        <ActivityLayoutContext.Provider value={layout}>
          <TogetherBackSurface onBack={back} enabled={isCovered || !busy} screenKey={`${scene ?? ''}:${layer}`}>
            <View
              ref={viewport.ref}
              testID={`activity-screen-${service}-${id}`}
              collapsable={false}
              onLayout={({ nativeEvent: { layout: next } }) => {
                setSize(known => (known.width === next.width && known.height === next.height ? known : next));
                viewport.onLayout();
              }}
              style={[styles.fill, { backgroundColor: ground }, viewport.style]}
            >
              <View style={[styles.fill, isCovered && coveredStyle]} {...(isCovered && covered)}>
                <ActivityCanvas frame={frame} left={side + tilt} right={side - tilt} grain={look.grain} />
                <View
                  style={[
                    styles.fill,
                    { width: column, marginLeft: side + tilt, backgroundColor: look.grain ? undefined : ground },
                  ]}
                >
                  <ActivityPlate frame={frame} navigation={navigation} />
                  <ActivityChrome
                    frame={frame}
                    navigation={navigation}
                    words={words}
                    menuLabel={t(activity.heading)}
                    busy={busy}
                    back={back}
                    openMenu={() => setPanel('menu')}
                    openUpdates={openUpdates}
                  />
                  <View style={[styles.fill, { marginTop: layout.bodyStart, marginBottom: insets.bottom }]}>
                    {children}
                  </View>
                </View>
              </View>
              {isCovered && (
                <SheetOverlay key={layer}>
                  <View
                    aria-modal
                    accessibilityViewIsModal
                    style={[styles.fill, { paddingTop: insets.top, paddingBottom: insets.bottom }]}
                  >
                    {panel === 'menu' ? (
                      <ThemeMenu service={service} close={closeMenu} openUpdates={host.updates.current ?? undefined} />
                    ) : panel === 'feed' ? (
                      <UpdatesPanel close={back}>{updates}</UpdatesPanel>
                    ) : (
                      (nested?.children ?? overlay)
                    )}
                  </View>
                </SheetOverlay>
              )}
            </View>
          </TogetherBackSurface>
        </ActivityLayoutContext.Provider>
      </ActivityFrameContext.Provider>
    </ActivityScreenContext.Provider>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
