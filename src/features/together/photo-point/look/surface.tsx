import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { InsetsProvider, useInsets } from '@/platform/window-frame';
import { Icon } from '@/ui/kit/icons/icon';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { photoPointSerif, usePhotoPointStyle } from './appearance';

type PhotoPointScreenProps = {
  title: string;
  onClose: () => void;
  /** Something is being sent: nobody leaves meanwhile. */
  busy?: boolean;
  /** Lies behind the page. */
  backdrop?: ReactNode;
  children?: ReactNode;
};

/** A page about a photo, in the look that was chosen for them. */
export function PhotoPointScreen(props: PhotoPointScreenProps) {
  return (
    <InsetsProvider>
      <Page {...props} />
    </InsetsProvider>
  );
}

/** The same over whatever opened it. */
export function PhotoPointSurface(props: PhotoPointScreenProps) {
  const { busy = false, onClose } = props;
  const { id } = usePhotoPointStyle();
  return (
    <TogetherToolModal
      edgeToEdgeBarStyle={id === 'tracing' ? 'dark-content' : 'light-content'}
      swipeBack={!busy}
      onRequestClose={() => {
        if (!busy) onClose();
      }}
    >
      <PhotoPointScreen {...props} />
    </TogetherToolModal>
  );
}

function Page({ title, onClose, busy = false, backdrop, children }: PhotoPointScreenProps) {
  useLanguage();
  const { id, background, header, headerInk } = usePhotoPointStyle();
  const insets = useInsets();
  return (
    <View style={[styles.fill, { backgroundColor: background }]}>
      <View style={[styles.header, { paddingTop: insets.top, backgroundColor: header }]}>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('Назад')}
          accessibilityState={{ disabled: busy }}
          disabled={busy}
          onPress={onClose}
          style={[styles.back, busy && styles.faded]}
        >
          <Icon name="back" color={headerInk} />
        </Pressable>
        <SectionText
          accessibilityRole="header"
          numberOfLines={1}
          style={[styles.title, { color: headerInk, fontFamily: photoPointSerif(id) }]}
        >
          {title}
        </SectionText>
      </View>
      <View style={styles.fill}>
        {backdrop}
        <ServiceScrollView
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={[styles.page, { paddingBottom: Math.max(uiSize(12), insets.bottom + uiSize(8)) }]}
        >
          {children}
        </ServiceScrollView>
      </View>
    </View>
  );
}

type PhotoPointActionProps = {
  id?: string;
  label: string;
  run: () => void;
  primary?: boolean;
  disabled?: boolean;
};

export function PhotoPointAction({ id, label, run, primary = false, disabled = false }: PhotoPointActionProps) {
  const style = usePhotoPointStyle();
  const colors = primary
    ? { backgroundColor: style.button, borderColor: style.button }
    : { backgroundColor: style.paper, borderColor: style.line };
  return (
    <Pressable
      testID={id}
      accessibilityRole="button"
      accessibilityLabel={label}
      accessibilityState={{ disabled }}
      disabled={disabled}
      onPress={run}
      style={[styles.action, colors, disabled && styles.faded]}
    >
      <SectionText
        style={[styles.label, { color: primary ? style.white : style.ink, fontFamily: photoPointSerif(style.id) }]}
      >
        {label}
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  header: { flexDirection: 'row', alignItems: 'center' },
  back: { width: uiSize(48), height: uiSize(48), alignItems: 'center', justifyContent: 'center' },
  faded: { opacity: 0.6 },
  title: { flex: 1, paddingRight: uiSize(48), fontSize: uiSize(18), fontWeight: '700', textAlign: 'center' },
  page: {
    flexGrow: 1,
    width: '100%',
    maxWidth: uiSize(600),
    alignSelf: 'center',
    gap: uiSize(12),
    padding: uiSize(12),
  },
  action: {
    minHeight: uiSize(50),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(16),
    borderWidth: 1,
    borderRadius: uiSize(10),
  },
  label: { fontSize: uiSize(16), fontWeight: '700', textAlign: 'center' },
});
