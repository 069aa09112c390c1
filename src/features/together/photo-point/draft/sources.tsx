/*
 * Offers the camera, the gallery and the chat as sources of a photo, and hands the choice to the
 * draft. Depending on the look, a press either starts at once or only selects a row that a second
 * button confirms. The same content is laid out as a plain list or as a sheet, with progress and
 * errors at its end.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointAction, PhotoPointChoice, PhotoPointPanel } from '../look/controls';
import { PhotoPointError, PhotoPointNote } from './notices';
import type { DraftControl, PhotoSource } from './use-draft';

/**
 * Typed by `PhotoSource`, so a new source doesn't compile until it has words here. The order of
 * the keys is the order of the rows, and the key also serves as the icon's name and as part of the
 * row's id.
 */
const sources: { readonly [source in PhotoSource]: { label: string; hint: string } } = {
  camera: { label: 'Камера', hint: 'Сделать новое фото' },
  gallery: { label: 'Галерея', hint: 'Выбрать фото на устройстве' },
  chat: { label: 'Из чата', hint: 'Взять фото из переписки' },
};

type PhotoSourcesProps = { draft: DraftControl; recipientName: string /** The chat has some. */; hasPhotos: boolean };

/** Where people say from where the photo comes. */
export function PhotoSources({ draft, recipientName, hasPhotos }: PhotoSourcesProps) {
  const { source: look, ink, muted, titleFont } = usePhotoPointLook();
  const insets = useInsets();
  const { doing, isSaved, error, choose } = draft;
  // Matters only when the look has two steps; otherwise a press goes straight to `choose`.
  const [selected, select] = useState<PhotoSource>('camera');
  const { place, question, isTwoSteps } = look;
  const isCalling = useCallBusy();
  // Used for the rows and for the continue button. During a call the camera, which is selected at
  // first, is off, so the button stays disabled until another source is selected.
  const isOff = (source: PhotoSource) =>
    !!doing || isSaved || (source === 'chat' && !hasPhotos) || (source === 'camera' && isCalling);
  const content = (
    <>
      {!question.isInStrip && (
        <SectionText accessibilityRole="header" style={[styles.title, { color: ink, fontFamily: titleFont }]}>
          {t(question.says)}
        </SectionText>
      )}
      {(Object.keys(sources) as PhotoSource[]).map(source => (
        <PhotoPointChoice
          key={source}
          id={`photo-point-${source}`}
          label={t(sources[source].label)}
          hint={t(sources[source].hint)}
          icon={source}
          disabled={isOff(source)}
          hasRing={isTwoSteps}
          selected={isTwoSteps && source === selected}
          run={() => (isTwoSteps ? select(source) : choose(source))}
        />
      ))}
      {isTwoSteps && (
        <PhotoPointAction
          id="photo-point-source-continue"
          label={t('Продолжить')}
          primary
          disabled={isOff(selected)}
          run={() => choose(selected)}
        />
      )}
      {recipientName !== '' && <SectionText style={[styles.name, { color: muted }]}>{recipientName}</SectionText>}
      {doing === 'picking' && <PhotoPointNote id="photo-point-picking" text="Готовим фото…" />}
      <PhotoPointError id="photo-point-draft-error" text={error} />
    </>
  );
  // Only `overLobby` gets the sheet with its grab bar; elsewhere the surroundings supply the
  // frame.
  if (place !== 'overLobby') return <View style={styles.list}>{content}</View>;
  // The inset is added to the sheet's own space, so that the last line stays clear of the system's
  // area at the bottom edge.
  return (
    <PhotoPointPanel style={[styles.sheet, { paddingBottom: insets.bottom + uiSize(16) }]}>
      <View style={styles.grab} />
      {content}
    </PhotoPointPanel>
  );
}

const styles = StyleSheet.create({
  list: { gap: uiSize(12) },
  sheet: { flexGrow: 1, borderBottomLeftRadius: 0, borderBottomRightRadius: 0, padding: uiSize(16) },
  grab: {
    alignSelf: 'center',
    width: uiSize(44),
    height: uiSize(5),
    borderRadius: uiSize(3),
    backgroundColor: '#9a8c78',
  },
  title: { fontSize: uiSize(21), fontWeight: '700', textAlign: 'center' },
  name: { fontSize: uiSize(14), textAlign: 'center' },
});
