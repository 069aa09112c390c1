import {
  type ComponentType,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react';
import { type ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { EnvelopeViewport } from '../../theme/envelope-viewport';
import { memo } from '../../theme/look';
import { socialColors } from '../../theme/social-colors';
import { SurfaceGradient } from '../../theme/surface-gradient';
import { themePreference } from '../../theme/theme-preference';
import { colors, themedStyles } from '../../theme/themed-styles';
import { useSteadyHandler } from '../hooks/steady-handler';
import type { IconName } from '../icons/icon';
import { IconButton } from '../icons/icon-button';
import { useComposerViewport } from '../keyboard/composer-viewport';
import { focusInto, useFocusInside } from '../keyboard/focus';
import { ServiceScrollView } from '../keyboard/service-scroll-view';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { MenuBackdrop } from './anchored-menu';
import { covered, coveredStyle } from './covered';
import { SequencedModal, type SequencedModalProps } from './sequenced-modal';
import { TogetherBackSurface } from './swipe-back';

export type SheetScreen = {
  content: ReactNode;
  /** The screen's own way back. */
  onBack: () => void;
  edgeToEdgeBarStyle?: SequencedModalProps['edgeToEdgeBarStyle'];
};

export type NativeSheetProps = {
  title: string;
  onClose: () => void;
  children?: ReactNode;
  /** A whole page rather than a card at the bottom. */
  full?: boolean;
  /** The content grows to the height of the body, so that a footer can stand at its end. */
  fillContent?: boolean;
  onBack?: () => void;
  presented?: boolean;
  /** Called when the window is gone because `presented` turned false. */
  onSuspend?: () => void;
  /** Receives what closes the sheet from outside. */
  dismissRef?: RefObject<(() => void) | null>;
  /** The warm look of what people do together. */
  social?: boolean;
  /** The sheet can't be closed now. */
  busy?: boolean;
  /** What is in it goes when it closes: only its own button closes it, and the device's “back” goes back in it. */
  isHeld?: boolean;
  /** What the body shows: something else begins at the top. */
  resetKey?: unknown;
  /** The small line above a social title, and the sign beside it. */
  subtitle?: string;
  mark?: string;
  titleFontSize?: number;
  /** A list of the caller's own in place of the children, and what scrolls in it. */
  listContent?: ReactElement;
  listViewport?: RefObject<ScrollView | View | null>;
  /** Above everything else in the window; only it can be used then. */
  overlay?: ReactNode;
  onOverlayClose?: () => void;
  /** Fills the window in place of the card. */
  screen?: SheetScreen;
  swipeBack?: boolean;
};

type TutorialSurfaceProps = { context: 'together' | 'none'; active?: boolean; children?: ReactNode };

let TutorialSurface: ComponentType<TutorialSurfaceProps> = ({ children }) => children;

/** Called once at start, before anything is drawn: what shows hints inside of sheets. Without it there are none. */
export function provideTutorialSurface(surface: ComponentType<TutorialSurfaceProps>): void {
  TutorialSurface = surface;
}

/** A card that rises from the bottom of a dimmed screen, or a page over it, in a window of its own. */
export function NativeSheet(props: NativeSheetProps) {
  const { onClose, presented = true, onSuspend, dismissRef, social = false, busy = false, isHeld = false } = props;
  const { overlay, onOverlayClose, screen, swipeBack = false } = props;
  const viewport = useComposerViewport();
  const sheet = useRef<View>(null);
  const hasOverlay = isShown(overlay);

  const close = useSteadyHandler(() => {
    if (hasOverlay) onOverlayClose?.();
    else if (screen) screen.onBack();
    else if (!busy) onClose();
  });
  const goBack = () => {
    if (!isHeld || hasOverlay || screen) close();
    else if (!busy) props.onBack?.();
  };
  const dismiss = useSteadyHandler(onClose);
  useLayoutEffect(() => {
    if (dismissRef) dismissRef.current = dismiss;
  });

  const isUsable = presented && !hasOverlay;
  let content: ReactNode = <DimmedCard {...props} close={close} sheet={sheet} />;
  if (swipeBack) {
    content = (
      <TogetherBackSurface onBack={props.onBack ?? close} enabled={isUsable && !busy} screenKey={props.resetKey}>
        {content}
      </TogetherBackSurface>
    );
  }
  content = (
    <View ref={viewport.ref} onLayout={viewport.onLayout} collapsable={false} style={[styles.fill, viewport.style]}>
      {content}
    </View>
  );
  if (screen) content = screen.content;
  if (social) {
    content = (
      <TutorialSurface context="together" active={isUsable}>
        {content}
      </TutorialSurface>
    );
  }
  return (
    <SequencedModal
      visible={presented}
      transparent
      animationType="fade"
      edgeToEdgeBarStyle={screen?.edgeToEdgeBarStyle}
      onRequestClose={goBack}
      onShow={() => {
        viewport.reveal();
        focusInto(sheet.current);
      }}
      onDismiss={() => (presented ? onClose() : onSuspend?.())}
    >
      {content}
      {hasOverlay && (
        <TutorialSurface context="none">
          <SheetOverlay onBack={swipeBack ? onOverlayClose : undefined}>{overlay}</SheetOverlay>
        </TutorialSurface>
      )}
    </SequencedModal>
  );
}

/** Whether React draws anything for it. */
export function isShown(content: ReactNode): boolean {
  return content !== undefined && content !== null && content !== false;
}

/** What is drawn above everything else in a window, and has the focus while it is there. */
export function SheetOverlay({ onBack, children }: { onBack?: () => void; children: ReactNode }) {
  const part = useRef<View>(null);
  useFocusInside(part);
  return (
    <View ref={part} style={styles.overlay}>
      {onBack ? <TogetherBackSurface onBack={onBack}>{children}</TogetherBackSurface> : children}
    </View>
  );
}

type DimmedCardProps = NativeSheetProps & { close: () => void; sheet: RefObject<View | null> };

function DimmedCard(props: DimmedCardProps) {
  const { close, sheet, full = false, social = false, presented = true } = props;
  const insets = useInsets();
  const goBack = useSteadyHandler(() => props.onBack?.());
  const isCovered = isShown(props.overlay);
  const warm = themePreference() === 'gray-blue' ? '#fff8f2' : colors.background;
  const room = full
    ? { paddingTop: insets.top }
    : {
        paddingTop: insets.top,
        paddingBottom: Math.max(uiSize(12), insets.bottom),
        paddingHorizontal: uiSize(12),
      };
  return (
    <View style={[styles.dimmed, room, isCovered && coveredStyle]} {...(isCovered && covered)}>
      <MenuBackdrop onDismiss={close} disabled={props.isHeld ?? false} />
      <View ref={sheet} aria-modal style={[looks.card, full && styles.fullCard, social && { backgroundColor: warm }]}>
        {social && <SurfaceGradient radial social from={socialColors.warm} to={warm} />}
        <SheetHeader
          title={props.title}
          titleFontSize={props.titleFontSize}
          subtitle={props.subtitle}
          mark={props.mark}
          social={social}
          busy={props.busy}
          hasBack={!!props.onBack}
          onBack={goBack}
          onClose={close}
        />
        <SheetBody {...props} presented={presented && !isCovered} />
      </View>
    </View>
  );
}

type SheetHeaderProps = Pick<NativeSheetProps, 'title' | 'titleFontSize' | 'subtitle' | 'mark' | 'social' | 'busy'> & {
  hasBack: boolean;
  onBack: () => void;
  onClose: () => void;
};

const SheetHeader = memo(function SheetHeader(props: SheetHeaderProps) {
  const { title, titleFontSize = 18, subtitle, mark = '◇', social, busy, hasBack, onBack, onClose } = props;
  const button = (label: string, icon: IconName, onPress: () => void, color = colors.ink) => (
    <IconButton
      icon={icon}
      size={22}
      color={color}
      label={label}
      disabled={busy}
      onPress={onPress}
      style={({ pressed }) => [styles.button, social && looks.socialButton, (pressed || busy) && styles.faded]}
    />
  );
  return (
    <View style={[looks.header, social && styles.socialHeader]}>
      {hasBack ? button(t('Назад'), 'back', onBack) : social && button(t('Закрыть'), 'close', onClose)}
      <View style={styles.titles}>
        {social && <SectionText style={looks.subtitle}>{subtitle ?? t('RUVI · НА СВЯЗИ')}</SectionText>}
        <SectionText accessibilityRole="header" style={[looks.title, { fontSize: uiSize(titleFontSize) }]}>
          {title}
        </SectionText>
      </View>
      {social ? (
        <SectionText aria-hidden style={[styles.mark, { color: socialColors.accent }]}>
          {mark}
        </SectionText>
      ) : (
        button(t('Закрыть'), 'close', onClose, colors.blue)
      )}
    </View>
  );
});

function SheetBody(props: NativeSheetProps) {
  const { children, listContent, listViewport, full, fillContent, social, presented = true, resetKey } = props;
  const insets = useInsets();
  const scroll = useRef<ScrollView>(null);
  const hasList = !!listContent;
  const envelopes = useMemo(
    () => ({ ref: hasList ? (listViewport ?? { current: null }) : scroll, enabled: presented, covers: 1 }),
    [hasList, listViewport, presented],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is the new content that begins at its top
  useLayoutEffect(() => scroll.current?.scrollTo({ y: 0, animated: false }), [resetKey]);
  const space = {
    padding: uiSize(social ? 24 : 18),
    paddingBottom: full ? insets.bottom + uiSize(28) : uiSize(18),
    gap: social ? 0 : uiSize(14),
  };
  return (
    <EnvelopeViewport.Provider value={envelopes}>
      {listContent ? (
        <View style={styles.list}>{listContent}</View>
      ) : (
        <ServiceScrollView
          ref={scroll}
          keyboardAvoidanceEnabled={presented}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={[space, fillContent && styles.growing]}
        >
          {children}
        </ServiceScrollView>
      )}
    </EnvelopeViewport.Provider>
  );
}

const looks = themedStyles(() => ({
  card: {
    width: '100%',
    maxWidth: uiSize(460),
    maxHeight: '100%',
    alignSelf: 'center',
    borderRadius: uiSize(24),
    overflow: 'hidden',
    backgroundColor: colors.surface,
  },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    paddingHorizontal: uiSize(12),
    paddingVertical: uiSize(12),
    backgroundColor: colors.surface,
    borderBottomWidth: uiSize(1),
    borderBottomColor: colors.line,
  },
  socialButton: {
    borderRadius: uiSize(19),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  subtitle: { fontSize: uiSize(9), letterSpacing: uiSize(2.2), fontWeight: '700', color: colors.muted },
  title: { fontWeight: '700', color: colors.ink },
}));

const styles = StyleSheet.create({
  fill: { flex: 1 },
  overlay: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 },
  dimmed: { flex: 1, justifyContent: 'flex-end', backgroundColor: '#102b4480' },
  fullCard: { flex: 1, maxWidth: uiSize(600), borderRadius: 0 },
  socialHeader: { paddingHorizontal: uiSize(22), paddingVertical: uiSize(17) },
  titles: { flex: 1 },
  button: { width: uiSize(38), height: uiSize(38) },
  faded: { opacity: 0.5 },
  mark: { fontSize: uiSize(28) },
  growing: { flexGrow: 1 },
  // As high as its content where the card has no height of its own.
  list: { flexGrow: 1, flexShrink: 1 },
});
