/*
 * Lays out a page about a photo, with header, title strip, scrolling content and an overlay, and
 * settles what going back means. `PhotoPointSurface` puts the page in a modal, while
 * `PhotoPointScreen` can stand inside another view and lend its way back through `backRef`. The
 * screen wraps `onClose` so that a handler registered with `usePhotoPointBack` is asked first, and
 * hands the wrapped one to `Page`. `goBack` then sets the order: an overlay closes first, a busy
 * page stays, otherwise the page closes. The look decides whether there is a strip, and where the
 * menu and undo buttons go.
 */
import { createContext, type ReactNode, type RefObject, useContext, useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { InsetsProvider, useInsets, useWindowSize } from '@/platform/window-frame';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Icon } from '@/ui/kit/icons/icon';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { useDragDismissal } from '@/ui/kit/keyboard/drag-dismissal';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { covered } from '@/ui/kit/windows/covered';
import { TogetherBackSurface } from '@/ui/kit/windows/swipe-back';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { useHeld } from '../../frame/activity-host';
import type { PhotoPointStage } from '../looks/photo-point-look';
import { usePhotoPointLook } from './appearance';
import { PhotoPointButton } from './button';
import { PhotoPointPanel } from './controls';
import { PhotoPointIcon } from './icon';
import { PhotoPointTag } from './tag';
import { PhotoPointBackdrop } from './texture';
import { PhotoPointHeaderFrame, PhotoPointHeaderTitle, PhotoPointTitle } from './title';

export type PhotoPointScreenProps = {
  title: string;
  /** What people are doing: the page is arranged for that. */
  stage: PhotoPointStage;
  subtitle?: string | undefined;
  /** Of the point that the page is about. */
  number?: number | undefined;
  /**
   * Reached only when no overlay is up and the page isn't busy, since `goBack` tests both before
   * it.
   */
  onClose: () => void;
  /** Something is being sent: nobody leaves meanwhile. */
  busy?: boolean | undefined;
  /** Shows more that can be done. */
  onMenu?: (() => void) | undefined;
  /** Takes back the point that was placed. */
  onUndo?: (() => void) | undefined;
  /** The page begins low: a touch above it closes it. */
  isSheet?: boolean | undefined;
  /** Lies over all this, and closes first. */
  overlay?: ReactNode;
  /**
   * Without it, going back does nothing while an overlay is up: the page doesn't close in its
   * place.
   */
  onOverlayClose?: (() => void) | undefined;
  children?: ReactNode;
};

/**
 * Carries a ref instead of the handler itself, so registering one doesn't render the page again,
 * and the handler is looked up at the moment somebody goes back.
 */
const InnerBack = createContext<RefObject<(() => boolean) | null> | undefined>(undefined);

/** What is open inside of the page is asked first when somebody goes back; it says true if it did that. */
export function usePhotoPointBack(handler: (() => boolean) | undefined): void {
  // The ref has room for one handler. It isn't asked while an overlay is up, because `goBack`
  // deals with that first. Outside a `PhotoPointScreen` the context gives undefined, so no page
  // will ask the handler.
  useHeld(useContext(InnerBack), handler);
}

type HeardScreenProps = PhotoPointScreenProps & {
  /** Gets what goes one step back, for whoever hears the device's “back”. */
  backRef?: RefObject<(() => void) | null>;
};

/** A page about a photo, in the look that was chosen for them. */
export function PhotoPointScreen({ backRef, ...props }: HeardScreenProps) {
  const { stage, busy, overlay } = props;
  const inner = useRef<(() => boolean) | null>(null);
  // True from the inner handler means that it closed something of its own, and the page stays.
  // False, or no handler at all, lets the page close.
  const onClose = () => {
    if (!inner.current?.()) props.onClose();
  };
  // `onClose` has to come after the spread: it replaces the one from the props, and without that
  // the inner handler would be passed over.
  const back = useSteadyHandler(() => goBack({ ...props, onClose }));
  // The owner of `backRef` gets the same step back as the back surface below, with the same order
  // of overlay, busy and inner handler.
  useHeld(backRef, back);
  // An overlay can be closed even while something is being sent, so going back stays enabled for
  // it. The key changes with the stage and when an overlay comes or goes: “editorfalse” turns into
  // “editortrue” when one opens.
  return (
    <InsetsProvider>
      <InnerBack.Provider value={inner}>
        <TogetherBackSurface onBack={back} enabled={!!overlay || !busy} screenKey={`${stage}${!!overlay}`}>
          <Page {...props} onClose={onClose} />
        </TogetherBackSurface>
      </InnerBack.Provider>
    </InsetsProvider>
  );
}

/** The same over whatever opened it. */
export function PhotoPointSurface(props: PhotoPointScreenProps) {
  const { barStyle } = usePhotoPointLook();
  // The modal's own swipe is off because the screen inside brings its own `TogetherBackSurface`,
  // which knows about the inner handler.
  return (
    <TogetherToolModal edgeToEdgeBarStyle={barStyle} swipeBack={false} onRequestClose={() => goBack(props)}>
      <PhotoPointScreen {...props} />
    </TogetherToolModal>
  );
}

/**
 * The overlay is tested before `busy`: with both, the overlay closes; with `busy` alone, nothing
 * happens.
 */
function goBack({ overlay, onOverlayClose, busy, onClose }: PhotoPointScreenProps): void {
  if (overlay) onOverlayClose?.();
  else if (!busy) onClose();
}

function Page(props: PhotoPointScreenProps) {
  const { title, stage, busy = false, onMenu, onUndo, isSheet = false, overlay, children } = props;
  // Not every look has a `strip`; without one the title stands in the header. `draft.undo` lists
  // the places for the undo button, so a look with just “page” there gets none in the header, even
  // when `onUndo` is given.
  const { strip, header, ink, background, backdrops, source, draft } = usePhotoPointLook();
  const insets = useInsets();
  // The ref, the layout handler and the style belong on one and the same view: what is measured
  // there is also what makes way for the keyboard.
  const { ref, onLayout, style: aboveKeyboard } = useComposerViewport();
  const dragDismissal = useDragDismissal();
  // `onClose` is already the wrapped one here, so the header button, the scrim and the space above
  // a sheet ask the inner handler too.
  const back = () => goBack(props);
  // In a folder the strip gets rounded upper corners, a back button of its own and the menu, which
  // then leaves the header.
  const isFolder = strip?.isFolder === true && folderStages.includes(stage);
  // A sheet shows the lobby beneath it only in looks that place the choice of a source over the
  // lobby; there a scrim and `LobbyBelow` are added.
  const isOverLobby = isSheet && source.place === 'overLobby';
  // A sheet is tested first, so it has the backdrop of the lobby at any stage. The stage “source”
  // gives “page” as a page of its own, but “lobby” as a sheet.
  const backdrop = stage === 'lobby' || isSheet ? 'lobby' : stage === 'forward' ? 'forward' : 'page';
  // Gives undefined without `onMenu`, and then nothing is drawn. Colour and size are arguments
  // because the button stands either on the header or on the strip.
  const menu = (color: string, size: number) =>
    onMenu && (
      <PhotoPointButton id="photo-point-editor-menu" label={t('Ещё действия')} onPress={onMenu}>
        <PhotoPointIcon name="more" size={size} color={color} />
      </PhotoPointButton>
    );
  // The lobby, the finished page and sheets reach the edges and see to their own margins; the
  // others get `SIDE`.
  const space = stage === 'lobby' || stage === 'finished' || isSheet ? 0 : SIDE;
  // Keeps the end of the content clear of the bottom inset. If `uiSize` changes nothing, an inset
  // of 34 gives 42, and none gives 12, the least there is.
  const below = isSheet ? 0 : stage === 'finished' ? 0 : Math.max(uiSize(12), insets.bottom + uiSize(8));
  // The overlay is a sibling of the part that gets `covered`, so it isn't covered itself. Both lie
  // in the view that makes way for the keyboard, and the scroll view leaves off its own avoidance
  // while the overlay is up.
  return (
    <View testID="photo-point-surface" style={[styles.fill, { backgroundColor: background }]}>
      <View ref={ref} onLayout={onLayout} style={[styles.fill, aboveKeyboard]}>
        <View style={styles.fill} {...(overlay ? covered : undefined)}>
          <PhotoPointHeaderFrame>
            <PhotoPointButton label={t('Назад')} disabled={busy} onPress={back}>
              <Icon name="back" size={23} color={header.ink} />
            </PhotoPointButton>
            <PhotoPointHeaderTitle title={title} isOnPage={stage === 'lobby'} />
            {onUndo && draft.undo.includes('header') && (
              <PhotoPointButton label={t('Убрать отметку')} onPress={onUndo}>
                <PhotoPointIcon name="undo" size={22} color={header.ink} />
              </PhotoPointButton>
            )}
            {!isFolder && menu(header.ink, 21)}
          </PhotoPointHeaderFrame>
          <View style={styles.column}>
            <PhotoPointBackdrop>{backdrops[backdrop]}</PhotoPointBackdrop>
            {isOverLobby && (
              <>
                <Pressable
                  accessibilityRole="button"
                  accessibilityLabel={t('Назад')}
                  onPress={back}
                  style={[StyleSheet.absoluteFill, styles.scrim]}
                />
                <LobbyBelow title={title} />
              </>
            )}
            {strip && !isSheet && !untitledStages.includes(stage) && (
              <View style={isFolder && styles.folder}>
                <PhotoPointTitle
                  title={title}
                  subtitle={props.subtitle}
                  number={props.number}
                  onBack={isFolder && !busy ? back : undefined}
                  isLarge={strip.isLargeAtSource && stage === 'source'}
                  isComparison={stage === 'comparison'}
                />
                {isFolder && <View style={styles.corner}>{menu(ink, 20)}</View>}
              </View>
            )}
            <ServiceScrollView
              keyboardAvoidanceEnabled={!overlay}
              keyboardShouldPersistTaps="handled"
              {...dragDismissal}
              style={isSheet && styles.passing}
              contentContainerStyle={[
                styles.page,
                { paddingHorizontal: uiSize(space), paddingBottom: below },
                isSheet && styles.passing,
              ]}
            >
              {isSheet && <SheetSpace onPress={back} />}
              {children}
            </ServiceScrollView>
          </View>
        </View>
        {overlay && <View style={[StyleSheet.absoluteFill, styles.overlay]}>{overlay}</View>}
      </View>
    </View>
  );
}

const folderStages: readonly PhotoPointStage[] = ['editor', 'comparison', 'discussion'];
/**
 * These stages have no strip below the header, even in looks that have one.
 */
const untitledStages: readonly PhotoPointStage[] = ['finished', 'forward', 'lobby'];
const SIDE = 10;

/** What is seen of the page below a sheet. */
function LobbyBelow({ title }: { title: string }) {
  const { strip } = usePhotoPointLook();
  // Drawn after the scrim, so it isn't dimmed, but it takes no touches: they fall through to the
  // scrim and close the sheet.
  return (
    <View aria-hidden style={styles.banner}>
      {strip?.tag && <PhotoPointTag {...strip.tag} />}
      <PhotoPointPanel>
        <PhotoPointTitle isLarge title={title} subtitle={t('Отметьте на фото нужное место и отправьте близким.')} />
      </PhotoPointPanel>
    </View>
  );
}

/** Above a sheet: a touch there closes it. */
function SheetSpace({ onPress }: { onPress: () => void }) {
  const { width, height } = useWindowSize();
  // The smallest of three limits. A window of 390 by 844 gives 0.48 × 390 = 187.2; one 600 or
  // wider and just as high stops at 206. At a height of 450 only 15 would be left, so the lower
  // bound of 24 applies and there is still something to touch.
  const room = Math.min(206, 0.48 * Math.min(width, 600), Math.max(24, height - 435));
  // Kept from screen readers and the tab order, since the header has a labelled button that does
  // the same.
  return <Pressable aria-hidden tabIndex={-1} onPress={onPress} style={{ height: room }} />;
}

/**
 * `passing` lets touches through the empty parts of the scroll view to what lies beneath, while
 * its children still get theirs.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  column: { flex: 1, width: '100%', maxWidth: 600, alignSelf: 'center' },
  scrim: { backgroundColor: '#15141277' },
  banner: {
    position: 'absolute',
    top: uiSize(6),
    left: 0,
    right: 0,
    gap: uiSize(8),
    paddingHorizontal: uiSize(12),
    pointerEvents: 'none',
  },
  folder: { borderTopLeftRadius: uiSize(18), borderTopRightRadius: uiSize(18), overflow: 'hidden' },
  corner: { position: 'absolute', top: 0, bottom: 0, right: uiSize(5), justifyContent: 'center' },
  passing: { pointerEvents: 'box-none' },
  page: { flexGrow: 1, gap: uiSize(12), paddingTop: uiSize(12) },
  overlay: { backgroundColor: 'transparent' },
});
