/*
 * Draws a practice photo on which a point can be put, and passes that point to nobody outside. The
 * point is held twice: in state, which redraws the canvas, and in a module variable, which
 * outlives the component when the lobby hides the example.
 */
import { useState } from 'react';
import { StyleSheet } from 'react-native';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { photoPointArt } from '../look/art';
import { PhotoPointPanel } from '../look/controls';
import { PhotoPointCanvas } from '../photo/canvas';

/** The free socket. */
let tried: PhotoPoint = { x: 0.57, y: 0.75 };

/** A photo on which people can try how a point is put. */
export function Example() {
  const { id, ink, muted } = usePhotoPointLook();
  const [point, setPoint] = useState(tried);
  return (
    <PhotoPointPanel>
      <SectionText style={[styles.question, { color: ink }]}>{t('Куда подключить кабель?')}</SectionText>
      <SectionText style={{ color: muted }}>{t('Учебный пример. Коснитесь фото, чтобы поставить точку.')}</SectionText>
      <PhotoPointCanvas
        photo={{ source: photoPointArt(`${id}-sample`), ratio: 1.23 }}
        label={t('Куда подключить кабель?')}
        point={point}
        onPoint={next => {
          // State is lost on unmount. With this, an example opened again starts at the last point
          // tried, and not at 0.57, 0.75.
          tried = next;
          setPoint(next);
        }}
      />
    </PhotoPointPanel>
  );
}

const styles = StyleSheet.create({ question: { fontSize: uiSize(17), fontWeight: '700' } });
