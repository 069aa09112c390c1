import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { TogetherBrandHeader } from '@/ui/kit/brand/brand-footer';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { SurfaceGradient } from '@/ui/theme/surface-gradient';
import { togetherSketchPalette, type WarmPalette } from '@/ui/theme/warm-palette';

type SketchPageProps = { title: string; onClose: () => void; children: ReactNode };

/** A page over the chat, as in a sketchbook. */
export function TogetherSketchSurface({ title, onClose, children }: SketchPageProps) {
  const insets = useInsets();
  const palette = togetherSketchPalette();
  const ink = { color: palette.ink };
  return (
    <TogetherToolModal onRequestClose={onClose}>
      <View style={[styles.fill, { backgroundColor: palette.bg, paddingTop: insets.top }]}>
        <SurfaceGradient from={palette.lilac} to={palette.bg} />
        <TogetherSketchBackdrop palette={palette} />
        <View style={styles.column}>
          <View style={styles.header}>
            <Pressable
              accessibilityRole="button"
              accessibilityLabel={t('Закрыть')}
              onPress={onClose}
              style={styles.side}
            >
              <SectionText matchIos style={[styles.back, ink]}>
                ‹
              </SectionText>
            </Pressable>
            <SectionText matchIos accessibilityRole="header" numberOfLines={1} style={[styles.title, ink]}>
              {title}
            </SectionText>
            <View style={styles.side} />
          </View>
          <ServiceScrollView
            keyboardShouldPersistTaps="handled"
            contentContainerStyle={[styles.page, { paddingBottom: insets.bottom }]}
          >
            {children}
            <TogetherBrandHeader matchIos />
          </ServiceScrollView>
        </View>
      </View>
    </TogetherToolModal>
  );
}

/** Waves of colour, stretched over the page. */
function TogetherSketchBackdrop({ palette }: { palette: WarmPalette }) {
  return (
    <Svg
      aria-hidden
      width="100%"
      height="100%"
      viewBox="0 0 400 800"
      preserveAspectRatio="none"
      style={[StyleSheet.absoluteFill, styles.untouchable]}
    >
      <Path fill={palette.paper} d="M0 216C90 98 133 188 216 193S331 99 400 180V800H0Z" />
      <Path
        fill={palette.lilac}
        opacity={0.5}
        d="M0 250C70 205 120 300 182 274S318 220 400 302V374C294 329 216 382 131 344S45 277 0 307Z"
      />
      <Path fill={palette.peach} opacity={0.6} d="M0 779C79 707 128 733 208 763S333 712 400 749V800H0Z" />
      <Path fill={palette.mint} d="M0 795C69 766 99 781 170 796L0 800Z" />
    </Svg>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  untouchable: { pointerEvents: 'none' },
  column: { flex: 1, width: '100%', maxWidth: 600, alignSelf: 'center' },
  header: { flexDirection: 'row', alignItems: 'center' },
  side: { width: uiSize(48), minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  back: { fontSize: uiSize(30) },
  title: { flex: 1, fontSize: uiSize(18), fontWeight: '700', textAlign: 'center' },
  page: { flexGrow: 1, padding: uiSize(16) },
});
