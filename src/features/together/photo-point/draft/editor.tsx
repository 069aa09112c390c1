import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointAction, PhotoPointFrame, PhotoPointPanel } from '../look/controls';
import { PhotoPointCanvas, type PhotoPointCanvasProps } from '../photo/canvas';
import { PhotoPointQuestionHeading } from '../photo/question-heading';
import { PhotoPointError, PhotoPointNote } from './notices';
import type { DraftControl, Slot } from './use-draft';

/** One of the photos with the point, where the finger can put it. */
export function draftCanvas(draft: DraftControl, slot: Slot): PhotoPointCanvasProps {
  const { photos, point, doing, isSaved, ready, place } = draft;
  const { url, ratio, meta } = photos[slot]!;
  const isHere = !!point && (point.photo ?? 0) === slot;
  const isFixed = isSaved || !!doing || !ready.includes(url);
  return {
    photo: { url, ratio },
    label: meta.name,
    point: isHere ? point : { x: 0.5, y: 0.5 },
    isPlaced: isHere,
    onPoint: isFixed ? undefined : ({ x, y }) => place(slot ? { x, y, photo: 1 } : { x, y }),
    onReady: () => draft.drawn(url),
    onError: () => draft.notDrawn(slot),
  };
}

/** The photo, and what is asked about it. */
export function DraftEditor({ draft }: { draft: DraftControl }) {
  const {
    draft: look,
    photo: { aspects },
  } = usePhotoPointLook();
  const { photos, point, doing, isSaved, isReady, canSend, error } = draft;
  const isComparing = photos.length > 1;
  const canTakeBack = !!point && !isComparing && !isSaved;
  const takeBack = { label: t('Убрать отметку'), icon: 'undo' as const, run: () => draft.place(undefined) };
  return (
    <>
      <View testID="photo-point-comparison-photos" style={styles.photos}>
        {photos.map(({ url }, slot) => (
          <PhotoPointFrame key={url}>
            <PhotoPointCanvas
              {...draftCanvas(draft, slot as Slot)}
              aspect={isComparing ? aspects.compared : aspects.asked}
              maxHeight={isComparing ? 237 : 410}
              action={canTakeBack && look.undo.includes('photo') ? takeBack : undefined}
              onExpand={look.enlarge === 'photo' && !doing ? () => draft.show('photo', slot as Slot) : undefined}
            />
            {isComparing && <PhotoTag text={look.photos ? t(look.photos[slot as Slot]) : `${t('Фото')} ${slot + 1}`} />}
          </PhotoPointFrame>
        ))}
      </View>
      {!point && !isSaved && <PhotoPointNote id="photo-point-place-first" text="Коснитесь нужного места на фото." />}
      {point && <QuestionField draft={draft} />}
      {isSaved && <PhotoPointNote text="Первое фото уже сохранено. Повторим добавление второго." />}
      <PhotoPointError id="photo-point-draft-error" text={error} />
      {doing === 'picking' && <PhotoPointNote id="photo-point-picking" text="Готовим фото…" />}
      <View style={styles.actions}>
        {canTakeBack && look.undo.includes('page') && (
          <PhotoPointAction
            id="photo-point-add"
            label={t('Убрать отметку')}
            disabled={!!doing || !isReady}
            run={() => draft.place(undefined)}
            style={styles.action}
          />
        )}
        <PhotoPointAction
          id="photo-point-draft-send"
          label={t(isSaved ? 'Повторить' : 'Отправить')}
          icon={look.sendIcon}
          primary
          disabled={!canSend}
          run={draft.send}
          style={styles.action}
        />
      </View>
    </>
  );
}

/** Says which of two photos this is. */
export function PhotoTag({ text }: { text: string }) {
  const { ink, paper } = usePhotoPointLook();
  return <SectionText style={[styles.tag, { color: ink, backgroundColor: paper }]}>{text}</SectionText>;
}

function QuestionField({ draft }: { draft: DraftControl }) {
  const { draft: look, ink, muted, line, paper } = usePhotoPointLook();
  const { photos, point, text, isSaved, doing, write } = draft;
  const photo = photos.length > 1 ? ` · ${t('Фото')} ${(point?.photo ?? 0) + 1}` : '';
  const isFixed = isSaved || !!doing;
  const isPointNamed = photo !== '' || look.question === 'point';
  return (
    <PhotoPointPanel id="photo-point-draft-comment">
      <PhotoPointQuestionHeading
        label={isPointNamed ? `${t('Точка №{0}', [1])}${photo}` : t('Комментарий к')}
        number={isPointNamed ? undefined : 1}
      />
      <View style={[styles.field, { borderColor: line, backgroundColor: paper }]}>
        <SectionTextInput
          testID="photo-point-draft-text"
          accessibilityLabel={t('Комментарий…')}
          placeholder={t('Комментарий…')}
          placeholderTextColor={muted}
          multiline
          maxLength={3850}
          editable={!isFixed}
          value={text}
          onChangeText={write}
          style={[styles.input, { color: ink }]}
        />
        {text !== '' && !isFixed && (
          <PhotoPointButton id="photo-point-draft-clear" label={t('Очистить комментарий')} onPress={() => write('')}>
            <SectionText style={[styles.cross, { color: muted }]}>×</SectionText>
          </PhotoPointButton>
        )}
      </View>
    </PhotoPointPanel>
  );
}

const styles = StyleSheet.create({
  photos: { gap: uiSize(12) },
  tag: {
    position: 'absolute',
    top: uiSize(8),
    left: uiSize(8),
    paddingHorizontal: uiSize(10),
    paddingVertical: uiSize(3),
    borderRadius: uiSize(10),
    overflow: 'hidden',
    fontSize: uiSize(13),
    fontWeight: '700',
    pointerEvents: 'none',
  },
  field: { flexDirection: 'row', alignItems: 'flex-start', borderWidth: 1, borderRadius: uiSize(10) },
  input: {
    flex: 1,
    minHeight: uiSize(76),
    maxHeight: uiSize(190),
    padding: uiSize(12),
    fontSize: uiSize(17),
    textAlignVertical: 'top',
  },
  cross: { fontSize: uiSize(24) },
  actions: { flexDirection: 'row', gap: uiSize(10) },
  action: { flex: 1 },
});
