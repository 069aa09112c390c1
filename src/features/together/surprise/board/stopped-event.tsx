/*
 * Explains why an event can't be acted on, and still shows its plan read-only if the opening
 * packet is there. The way on is either a new event made from the old thread or the chat.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel } from '../look/cards';
import { RolesRow } from '../look/row';
import { surpriseNoteForDisplay } from '../note.words';
import { BEGAN_BEFORE_YOU } from '../use-experiment';
import { BoardPage, type EventView } from './board-page';

/** An event that can't go on, or whose messages aren't all here: its plan can still be read. */
export function StoppedEvent({ event, discuss }: EventView) {
  const { thread } = event;
  // Undefined without a thread, and then the plan card is left out.
  const start = thread?.root.packet;
  // The first text needs a thread that is complete. A missing thread and an incomplete one share
  // the second; they differ further down, where only an existing thread offers the button for a
  // new event.
  const { title, text } =
    thread && !thread.incomplete
      ? { title: 'Событие началось раньше', text: BEGAN_BEFORE_YOU }
      : {
          title: 'Сверяем действия с чатом',
          text: 'Часть действий отсутствует или удалена. Состояние пока нельзя подтвердить.',
        };
  return (
    <BoardPage event={event} scene="info" title={t(title)}>
      <RolesCard>
        <RolesLabel>{t(text)}</RolesLabel>
      </RolesCard>
      {start && (
        <RolesCard id="roles-readonly-plan">
          <RolesLabel bold>{start.title}</RolesLabel>
          {start.note !== '' && <RolesLabel>{surpriseNoteForDisplay(start.note)}</RolesLabel>}
          {start.items.map(item => (
            <RolesRow key={item} title={item} />
          ))}
        </RolesCard>
      )}
      <View style={styles.free} />
      {thread && (
        <RolesButton label={t('Создать событие')} disabled={!event.isFree} onPress={() => event.beginNew(thread)} />
      )}
      <RolesButton kind="secondary" label={t('Обсудить в чате')} onPress={discuss} />
    </BoardPage>
  );
}

/**
 * Takes up the height that is left, which pushes the buttons to the bottom.
 */
const styles = StyleSheet.create({ free: { flexGrow: 1 } });
