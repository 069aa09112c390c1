/*
 * Shows a picture, a title and an explanation in place of a photo, with up to two buttons under
 * them. The caller's callbacks decide which buttons there are, and its texts replace the general
 * ones one by one. Nothing is kept here: retrying and going back are wholly the caller's work.
 */
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { photoPointArt } from '../look/art';
import { PhotoPointAction, PhotoPointPanel } from '../look/controls';

type PhotoPointUnavailablePanelProps = {
  /** Not for a photo that won't come any more. */
  onRetry?: () => void;
  /** Not where people can stay without the photo. */
  onBack?: (() => void) | undefined;
  /**
   * Blocks both buttons but leaves them visible, so the panel keeps its height while something is
   * under way.
   */
  disabled?: boolean;
  /**
   * Falls back to the general words only when left out: an empty string would stay empty, and so
   * it is with the detail.
   */
  title?: string;
  /** Says more than that it can't be loaded. */
  detail?: string | undefined;
  /** What the other button says and does. */
  retry?: string;
};

/** Stands where a photo should. */
export function PhotoPointUnavailablePanel(props: PhotoPointUnavailablePanelProps) {
  // A retry text does more than rename the button: its icon changes from undo to gallery too.
  // Without onRetry there is no such button, and the text has no effect.
  const { onRetry, onBack, disabled = false, title, detail, retry } = props;
  const { unavailable, ink, muted, titleFont } = usePhotoPointLook();
  // Width and height belong to the picture that the current look names, so the three must be taken
  // from the same look.
  const { name, width, height } = unavailable;
  return (
    <PhotoPointPanel style={styles.panel}>
      <Image
        aria-hidden
        source={photoPointArt(name)}
        resizeMode="contain"
        style={{ width: uiSize(width), height: uiSize(height) }}
      />
      <SectionText accessibilityRole="header" style={[styles.title, { color: ink, fontFamily: titleFont }]}>
        {title ?? t('Фото недоступно')}
      </SectionText>
      <SectionText testID="photo-point-error" accessibilityRole="alert" style={[styles.detail, { color: muted }]}>
        {detail ?? t('Не удалось загрузить фото. Проверьте соединение и попробуйте ещё раз.')}
      </SectionText>
      <View style={styles.actions}>
        {onRetry && (
          <PhotoPointAction
            id="photo-point-retry"
            label={retry ?? t('Повторить')}
            icon={retry ? 'gallery' : 'undo'}
            primary
            disabled={disabled}
            run={onRetry}
          />
        )}
        {onBack && <PhotoPointAction label={t('Назад')} disabled={disabled} run={onBack} />}
      </View>
    </PhotoPointPanel>
  );
}

/**
 * Children are centred at their own width; the row of buttons stretches itself, or the buttons
 * would shrink to their labels.
 */
const styles = StyleSheet.create({
  panel: { alignItems: 'center', paddingVertical: uiSize(22) },
  title: { fontSize: uiSize(20), fontWeight: '700', textAlign: 'center' },
  detail: { fontSize: uiSize(15), textAlign: 'center' },
  actions: { alignSelf: 'stretch', gap: uiSize(10) },
});
