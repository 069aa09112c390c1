/*
 * Draws the header and the footer of the media viewer: title, time, closing and sharing in one,
 * moving between media, forwarding and deleting in the other. Neither holds state; props decide
 * what is shown, and presses go straight to the callbacks given. Both are built from one button,
 * in which being disabled and looking dim are separate matters.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { dateAndTime } from '@/core/i18n/date-writer';
import { language, t } from '@/core/i18n/language';
import { secondMeanings } from '@/core/i18n/second-meanings.words';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { MediaNavigation } from './media-zoom';
import { MediaViewerGlyph } from './viewer-glyph';

/**
 * A least height, not a fixed one: a bar grows if its content needs more.
 */
export const BAR_HEIGHT = uiSize(52);

type ViewerHeaderProps = {
  title: string;
  /**
   * Only undefined hides the line; a time of 0 is still written out.
   */
  time: number | undefined;
  disabled: boolean;
  onClose: () => void;
  onShare: () => void;
};

export function ViewerHeader({ title, time, disabled, onClose, onShare }: ViewerHeaderProps) {
  return (
    <View style={styles.bar}>
      <ViewerButton label={t('Закрыть просмотр')} disabled={disabled} onPress={onClose}>
        <MediaViewerGlyph kind="close" />
      </ViewerButton>
      <View style={styles.title}>
        <SectionText numberOfLines={1} style={styles.author}>
          {title}
        </SectionText>
        {time !== undefined && <SectionText style={styles.time}>{dateAndTime(time)}</SectionText>}
      </View>
      <ViewerButton label={secondMeanings.share[language()]} disabled={disabled} onPress={onShare}>
        <MediaViewerGlyph kind="share" size={28} />
      </ViewerButton>
    </View>
  );
}

type ViewerFooterProps = {
  navigation: MediaNavigation | undefined;
  /**
   * Holds for forwarding and deleting alone. The arrows follow `navigation`.
   */
  disabled: boolean;
  /**
   * Left undefined, the button is absent rather than disabled; the same goes for `onDelete`.
   */
  onForward: (() => void) | undefined;
  onDelete: (() => void) | undefined;
};

export function ViewerFooter({ navigation, disabled, onForward, onDelete }: ViewerFooterProps) {
  // With nothing to offer there is no bar at all, not an empty strip.
  if (!navigation && !onForward && !onDelete) return null;
  // While `busy`, both arrows are disabled, but only one without a neighbour is dim, so loading
  // does not make them flicker. On the first of several items the left arrow is dim and disabled,
  // the right one bright. The text between them tells of loading first and shows `error` only when
  // that is over.
  const { previous, next, busy = false, error = '' } = navigation ?? {};
  return (
    <View style={styles.bar}>
      {navigation && (
        <>
          <ViewerButton label={t('Назад')} disabled={busy || !previous} isDim={!previous} onPress={previous?.show}>
            <SectionText style={styles.arrow}>‹</SectionText>
          </ViewerButton>
          <SectionText accessibilityLiveRegion="polite" style={[styles.title, styles.state]}>
            {busy ? t('Загрузка…') : error}
          </SectionText>
          <ViewerButton label={t('Далее')} disabled={busy || !next} isDim={!next} onPress={next?.show}>
            <SectionText style={styles.arrow}>›</SectionText>
          </ViewerButton>
        </>
      )}
      {!navigation && <View style={styles.title} />}
      {onForward && (
        <ViewerButton label={t('Переслать')} disabled={disabled} onPress={onForward}>
          <MediaViewerGlyph kind="forward" />
        </ViewerButton>
      )}
      {onDelete && (
        <ViewerButton label={t('Удалить')} disabled={disabled} onPress={onDelete}>
          <MediaViewerGlyph kind="trash" />
        </ViewerButton>
      )}
    </View>
  );
}

type ViewerButtonProps = {
  label: string;
  disabled: boolean;
  /** There is nothing that it could lead to. */
  isDim?: boolean;
  onPress: (() => void) | undefined;
  children: ReactNode;
};

/**
 * `disabled` stops presses without changing the look; a caller that wants it to show passes
 * `isDim` too.
 */
function ViewerButton({ label, disabled, isDim = false, onPress, children }: ViewerButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && styles.pressed, isDim && styles.dim]}
    >
      {children}
    </Pressable>
  );
}

/**
 * `title` takes the width that is left. The footer without navigation uses it as an empty spacer,
 * which keeps the other buttons at the right edge.
 */
const styles = StyleSheet.create({
  bar: { flexDirection: 'row', alignItems: 'center', minHeight: BAR_HEIGHT, paddingHorizontal: uiSize(6) },
  title: { flex: 1 },
  author: { fontSize: uiSize(16), fontWeight: '600', color: '#ffffff' },
  time: { fontSize: uiSize(12), color: '#ffffffb3' },
  state: { fontSize: uiSize(13), textAlign: 'center', color: '#ffffff' },
  button: { width: uiSize(44), height: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  pressed: { opacity: 0.6 },
  dim: { opacity: 0.3 },
  arrow: { fontSize: uiSize(32), lineHeight: uiSize(36), color: '#ffffff' },
});
