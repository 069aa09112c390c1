/*
 * Draws a menu of further actions over a dimmed backdrop, with a field for the topic at its end.
 * It keeps no state: what is offered or disabled follows from the draft and the look, and presses
 * go back to the draft's methods. Once the photo is saved, the actions that would change the
 * question disappear and the topic is locked, while enlarging can stay.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointAction, PhotoPointPanel } from '../look/controls';
import { TopicField } from '../look/topic-field';
import type { DraftControl, Slot } from './use-draft';

/** What else can be done with the photo. */
export function DraftOptions({ draft }: { draft: DraftControl }) {
  // The look has a part named `draft` as well; it is renamed so that it doesn't hide the prop. It
  // decides whether enlarging and undoing belong in this menu.
  const { draft: look, ink } = usePhotoPointLook();
  // `ready` is asked for one photo, `isReady` for all of them. With two photos of which only the
  // first is drawn, "Фото 1" can be enlarged, "Фото 2" can't yet, and `isReady` is false.
  const { photos, point, doing, isSaved, isReady, ready, topic, show } = draft;
  const isBusy = !!doing;
  return (
    <View style={styles.room}>
      <MenuBackdrop
        label={t('Ещё действия')}
        testID="dismiss-photo-point-options"
        color="#00000055"
        onDismiss={() => show(undefined)}
      />
      <PhotoPointPanel style={styles.menu}>
        <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.items}>
          {look.enlarge === 'menu' &&
            photos.map(({ url }, slot) => (
              <PhotoPointAction
                key={url}
                id={`photo-point-view-${slot + 1}`}
                label={t('На весь экран') + (photos.length > 1 ? ` · ${t('Фото')} ${slot + 1}` : '')}
                icon="expand"
                disabled={isBusy || !ready.includes(url)}
                run={() => show('photo', slot as Slot)}
              />
            ))}
          {!isSaved && (
            <PhotoPointAction
              id="photo-point-replace"
              label={t('Выбрать другое фото')}
              icon="gallery"
              disabled={isBusy}
              run={draft.replace}
            />
          )}
          {photos.length === 1 && !isSaved && (
            <PhotoPointAction
              id="photo-point-add-photo"
              label={t('Добавить фото для сравнения')}
              icon="compare"
              disabled={isBusy || !isReady}
              run={draft.compare}
            />
          )}
          {point && !isSaved && (
            <PhotoPointAction
              id="photo-point-precision"
              label={t('Уточнить положение')}
              icon="target"
              disabled={isBusy}
              run={() => show('magnifier', point.photo ?? 0)}
            />
          )}
          {look.undo.includes('menu') && !isSaved && (
            <PhotoPointAction
              id="photo-point-add"
              label={t('Убрать отметку')}
              icon="undo"
              disabled={isBusy || !point}
              run={() => {
                // Both calls merge into the same draft state, so closing the menu doesn't bring
                // the mark back.
                draft.place(undefined);
                show(undefined);
              }}
            />
          )}
          <SectionText style={[styles.label, { color: ink }]}>{t('Тема обсуждения')}</SectionText>
          <TopicField
            id="photo-point-draft-topic"
            placeholder={t('Покажи где')}
            editable={!isBusy && !isSaved}
            value={topic}
            onChange={draft.name}
          />
        </ScrollView>
      </PhotoPointPanel>
    </View>
  );
}

/**
 * The panel stops at 79% of the height, and the list inside it scrolls when there are more actions
 * than fit.
 */
const styles = StyleSheet.create({
  room: { flex: 1, alignItems: 'center', paddingTop: uiSize(56) },
  menu: { width: '94%', maxWidth: 576, maxHeight: '79%' },
  // Else the last line of the field below may be cut off.
  items: { gap: uiSize(10), paddingBottom: uiSize(2) },
  label: { fontSize: uiSize(15), fontWeight: '700' },
});
