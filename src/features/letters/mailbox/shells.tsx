import { type ReactNode, useLayoutEffect, useMemo, useRef } from 'react';
import { type ScrollView, StatusBar, StyleSheet, View } from 'react-native';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useInsets } from '@/platform/window-frame';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { TogetherBackSurface } from '@/ui/kit/windows/swipe-back';
import { EnvelopeViewport } from '@/ui/theme/envelope-viewport';
import { useEnvelopeAppearance } from '../look/appearance';
import { PAGE_MARGIN, PAGE_WIDTH, usePageEnd } from '../look/mailbox-sizes';
import { Plate } from '../look/plate';

/** The window of the letters itself. */
const COVERS = 1;

type PageProps = {
  children?: ReactNode;
  header?: ReactNode;
  /** Below what scrolls. */
  footer?: ReactNode;
  /** Of a swipe to the right. */
  onClose: () => void;
  /** Names what is shown: something else begins at its top. */
  resetKey: string;
  swipeEnabled: boolean;
  /** Behind what scrolls, where that has a colour of its own. */
  ground?: string | undefined;
  /** In place of `children`. It scrolls by itself. */
  room?: ReactNode;
};

type TogetherMailboxShellProps = PageProps & {
  /** Behind all of it. */
  backdrop?: ReactNode;
  background: string;
  darkHeader: boolean;
  /** Around the page, and under the status bar. */
  headerColor?: string;
};

/** The frame of all pages with letters that two people open together. */
export function TogetherMailboxShell(props: TogetherMailboxShellProps) {
  const { darkHeader, headerColor = props.background, ...page } = props;
  return <Shell {...page} name="together" around={headerColor} isDark={darkHeader} />;
}

/** The frame of all pages with letters that help later. */
export function SupportMailboxShell(page: PageProps) {
  const { palette, head, stock } = useEnvelopeAppearance('support');
  return (
    <Shell
      {...page}
      name="support"
      background={palette.background}
      around={head.around ?? palette.background}
      isDark={head.isDark}
      backdrop={<Plate source={stock} mode="repeat" />}
    />
  );
}

type ShellProps = Omit<TogetherMailboxShellProps, 'darkHeader' | 'headerColor'> & {
  name: SocialLetter['mode'];
  around: string;
  isDark: boolean;
};

function Shell(props: ShellProps) {
  const { name, around, isDark, background, backdrop, header, footer, room, children, resetKey } = props;
  const { top, bottom } = useInsets();
  const end = usePageEnd();
  const scroll = useRef<ScrollView>(null);
  const { ref: page, onLayout, style: aboveKeyboard } = useComposerViewport();
  const viewport = useMemo(() => ({ ref: page, enabled: true, covers: COVERS }), [page]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is new begins at its top
  useLayoutEffect(() => scroll.current?.scrollTo({ y: 0, animated: false }), [resetKey]);
  return (
    <View style={[styles.fill, { backgroundColor: around }]}>
      <StatusBar barStyle={isDark ? 'light-content' : 'dark-content'} />
      <TogetherBackSurface captureHorizontal onBack={props.onClose} enabled={props.swipeEnabled} screenKey={resetKey}>
        <View style={[styles.fill, { paddingTop: top, backgroundColor: around }]}>
          <View testID={`${name}-mailbox`} style={[styles.column, { backgroundColor: background }]}>
            {backdrop}
            {header}
            <EnvelopeViewport value={viewport}>
              <View
                ref={page}
                onLayout={onLayout}
                style={[styles.fill, room && !footer ? { paddingBottom: bottom } : undefined, aboveKeyboard]}
              >
                {room || (
                  <ServiceScrollView
                    ref={scroll}
                    keyboardShouldPersistTaps="handled"
                    style={[styles.fill, { backgroundColor: props.ground }]}
                    contentContainerStyle={[styles.content, { paddingBottom: footer ? 12 : end }]}
                  >
                    {children}
                  </ServiceScrollView>
                )}
              </View>
            </EnvelopeViewport>
            {footer && (
              <View testID={`${name}-mailbox-footer`} style={[styles.footer, { paddingBottom: end }]}>
                {footer}
              </View>
            )}
          </View>
        </View>
      </TogetherBackSurface>
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: 0 },
  column: { flex: 1, minHeight: 0, width: '100%', maxWidth: PAGE_WIDTH, alignSelf: 'center', overflow: 'hidden' },
  content: { flexGrow: 1, paddingHorizontal: PAGE_MARGIN },
  footer: { gap: 8, paddingTop: 10, paddingHorizontal: PAGE_MARGIN },
});
