import { type ReactNode, type RefObject, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { InsetsProvider, useInsets } from '@/platform/window-frame';
import { brandName } from '@/ui/kit/brand/brand-name';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { isShown, SheetOverlay } from '@/ui/kit/windows/native-sheet';
import { TogetherBackSurface } from '@/ui/kit/windows/swipe-back';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { activityFrame } from './activity-frame';
import { ActivityScreenContext, useActivityHost, useHeld } from './activity-host';
import { ActivityLayoutContext } from './activity-layout';
import { type ActivityService, dressedActivity, useActivityAppearance } from './activity-styles';
import { ActivityChrome } from './chrome';
import { activityLooks } from './looks/activity-looks';
import { ThemeMenu, UpdatesPanel } from './panels';
import { ActivityCanvas, ActivityFrameContext, ActivityPlate } from './plates';
import { useRoomLayout } from './use-room-layout';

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

/** These have a title of their own, for looks whose heads have room for it. */
const titled = ['form', 'board', 'mine', 'complete', 'example', 'release'];

function Room(props: ActivityScreenProps) {
  const { service, onBack, children, busy = false, mediaViewer = false, updates, overlay, backRef } = props;
  const brand = brandName(language());
  const { id } = useActivityAppearance(service);
  const look = activityLooks[id];
  const { host, heading, overlay: nested } = useActivityHost();
  const scene = props.scene ?? heading?.scene ?? (props.entry ? 'audience' : undefined);
  const frame = activityFrame(id, scene);
  const isCollapsed = mediaViewer && !look.isAboveMedia;
  const { navigation, layout, room, left, right } = useRoomLayout(frame, isCollapsed);
  const ground = isCollapsed ? '#161515' : look.ground;

  const [panel, setPanel] = useState<'menu' | 'feed'>();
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
  // A look may be stored after the menu has been left.
  const closeMenu = () => setPanel(known => (known === 'menu' ? undefined : known));
  const openUpdates = () => {
    if (host.updates.current) host.updates.current();
    else if (isShown(updates)) setPanel('feed');
  };

  const activity = dressedActivity(service);
  const name = t(activity.name);
  const together = t('Вместе');
  const words = {
    rivu: brand,
    together,
    rivuTogether: `${brand} · ${together}`,
    service: name,
    nav: props.title ?? heading?.title ?? name,
    roleTitle: (titled.includes(scene ?? '') && heading?.title) || name,
  };
  const column = { width: layout.width, marginLeft: left, backgroundColor: look.grain ? undefined : ground };
  const page = { marginTop: layout.bodyStart, marginBottom: layout.bottomInset };
  return (
    <ActivityScreenContext.Provider value={host}>
      <ActivityFrameContext.Provider value={frame}>
        <ActivityLayoutContext.Provider value={layout}>
          <TogetherBackSurface onBack={back} enabled={isCovered || !busy} screenKey={`${scene ?? ''}:${layer}`}>
            <View
              {...room}
              testID={`activity-screen-${service}-${id}`}
              collapsable={false}
              style={[styles.fill, { backgroundColor: ground }, room.style]}
            >
              <View style={[styles.fill, isCovered && coveredStyle]} {...(isCovered && covered)}>
                <ActivityCanvas frame={frame} left={left} right={right} grain={look.grain} />
                <View style={[styles.fill, column]}>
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
                  <View style={[styles.fill, page]}>{children}</View>
                </View>
              </View>
              {isCovered && (
                <Layer key={layer}>
                  {panel === 'menu' ? (
                    <ThemeMenu service={service} close={closeMenu} openUpdates={host.updates.current ?? undefined} />
                  ) : panel === 'feed' ? (
                    <UpdatesPanel close={back}>{updates}</UpdatesPanel>
                  ) : (
                    (nested?.children ?? overlay)
                  )}
                </Layer>
              )}
            </View>
          </TogetherBackSurface>
        </ActivityLayoutContext.Provider>
      </ActivityFrameContext.Provider>
    </ActivityScreenContext.Provider>
  );
}

/** Above the whole activity. */
function Layer({ children }: { children: ReactNode }) {
  const { top, bottom } = useInsets();
  return (
    <SheetOverlay>
      <View aria-modal accessibilityViewIsModal style={[styles.fill, { paddingTop: top, paddingBottom: bottom }]}>
        {children}
      </View>
    </SheetOverlay>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
