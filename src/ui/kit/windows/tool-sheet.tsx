/*
 * Shows a tool with a title, either as a page inside the host around it or as a native sheet,
 * depending on whether ToolHostContext holds a value. The body is put together once, with the
 * brand header after the tool's own content, and then goes to one of the two. For a page, a single
 * close handler serves both the modal's close request and the cross in the header, so the rules
 * about overlays and busy work hold for both.
 */
import { type ReactNode, useContext } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { colors, themedStyles } from '../../theme/themed-styles';
import { TogetherBrandHeader } from '../brand/brand-footer';
import { useSteadyHandler } from '../hooks/steady-handler';
import { ServiceScrollView } from '../keyboard/service-scroll-view';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { covered, coveredStyle } from './covered';
import { isShown, NativeSheet, type NativeSheetProps, SheetOverlay } from './native-sheet';
import { TogetherToolModal, ToolHostContext } from './tool-host';

/** A sheet above which tools open in windows of their own, whatever host lies further out. */
export function TogetherToolsHostSheet(props: NativeSheetProps) {
  // The undefined value hides a host further out, so a TogetherToolSheet in here finds none and
  // opens a sheet. The props are spread first, so swipeBack and fillContent can't be switched off
  // by the caller.
  return (
    <ToolHostContext.Provider value={undefined}>
      <NativeSheet {...props} swipeBack fillContent />
    </ToolHostContext.Provider>
  );
}

type ToolSheetProps = Pick<
  NativeSheetProps,
  'title' | 'onClose' | 'busy' | 'full' | 'social' | 'mark' | 'overlay' | 'onOverlayClose'
> & { children?: ReactNode };

/** A tool with a title: a page of the host around it, or a sheet. */
export function TogetherToolSheet({ children, ...rest }: ToolSheetProps) {
  const host = useContext(ToolHostContext);
  const body = (
    <>
      {children}
      <TogetherBrandHeader />
    </>
  );
  // `full`, `social` and `mark` shape only the sheet: ToolPage receives them here but doesn't read
  // them.
  if (host) return <ToolPage {...rest}>{body}</ToolPage>;
  return (
    <NativeSheet {...rest} swipeBack fillContent>
      {body}
    </NativeSheet>
  );
}

function ToolPage({ title, onClose, busy = false, overlay, onOverlayClose, children }: ToolSheetProps) {
  const hasOverlay = isShown(overlay);
  // An overlay goes first, even while the tool is busy; the page itself closes only when idle.
  // With busy on and an overlay shown, one call runs onOverlayClose, and a further call after the
  // overlay has gone does nothing until busy ends.
  const close = useSteadyHandler(() => {
    if (hasOverlay) onOverlayClose?.();
    else if (!busy) onClose();
  });
  // swipeBack follows the same condition as `close`, so the gesture is off just when closing would
  // do nothing. The overlay is a sibling of PageContent, which keeps it out of the covered state
  // given to the page beneath.
  return (
    <TogetherToolModal onRequestClose={close} swipeBack={!busy || hasOverlay}>
      <PageContent title={title} busy={busy} isCovered={hasOverlay} close={close}>
        {children}
      </PageContent>
      {hasOverlay && <SheetOverlay>{overlay}</SheetOverlay>}
    </TogetherToolModal>
  );
}

type PageContentProps = {
  title: string;
  busy: boolean;
  isCovered: boolean;
  close: () => void;
  children: ReactNode;
};

function PageContent({ title, busy, isCovered, close, children }: PageContentProps) {
  const insets = useInsets();
  // The top inset pads the page, the bottom one the scrolled content, so that content can pass
  // beneath the bar but ends clear of it. The larger value counts: where uiSize(20) is 20, an
  // inset of 34 gives 34 and an inset of 0 gives 20.
  return (
    <View style={[looks.page, { paddingTop: insets.top }, isCovered && coveredStyle]} {...(isCovered && covered)}>
      <View style={looks.header}>
        <SectionText accessibilityRole="header" style={looks.title}>
          {title}
        </SectionText>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('Закрыть')}
          disabled={busy}
          onPress={close}
          style={({ pressed }) => [styles.close, (pressed || busy) && styles.faded]}
        >
          <SectionText style={looks.cross}>×</SectionText>
        </Pressable>
      </View>
      <ServiceScrollView
        keyboardAvoidanceEnabled={!isCovered}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.body, { paddingBottom: Math.max(insets.bottom, uiSize(20)) }]}
      >
        {children}
      </ServiceScrollView>
    </View>
  );
}

const looks = themedStyles(() => ({
  page: { flex: 1, backgroundColor: colors.background },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    padding: uiSize(16),
    backgroundColor: colors.surface,
    borderBottomWidth: uiSize(1),
    borderBottomColor: colors.line,
  },
  title: { flex: 1, fontSize: uiSize(22), fontWeight: '700', color: colors.ink },
  cross: { fontSize: uiSize(26), color: colors.blue },
}));

const styles = StyleSheet.create({
  close: { width: uiSize(44), height: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  faded: { opacity: 0.5 },
  body: { flexGrow: 1, padding: uiSize(20), gap: uiSize(14) },
});
