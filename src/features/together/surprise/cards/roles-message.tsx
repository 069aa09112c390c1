/*
 * Draws the chat card of an event with its tasks, its progress and a button that opens it. The
 * start packet alone is enough for a first version, and the summary, once it arrives, replaces the
 * tasks and adds who took what, the overall state and the count of updates. Small helpers turn the
 * summary into words, and the button is a component of its own that reads whether opening is
 * possible.
 */
import { useContext } from 'react';
import { type PressableProps, ScrollView, StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import type { ExperimentStart } from '@/model/activities/experiment/packet';
import type { SurpriseSummary } from '@/model/activities/experiment/surprise';
import { CanOpenTools } from '@/screens/message/bubble/tool-message';
import { WrappingRow } from '@/ui/kit/light/wrapping-row';
import { photoPointCounts } from '../../photo-point/texts/counts.words';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel } from '../look/cards';
import { RolesArt } from '../look/pictures';
import { RolesRow } from '../look/row';

type RolesMessageProps = {
  packet: ExperimentStart;
  /** How the event stands, once that is known. */
  summary: SurpriseSummary | undefined;
  /**
   * Empty when there is no name to show, and the line is left out then.
   */
  organizer: string;
  opening: PressableProps | undefined;
};

/** More tasks scroll in the card. */
const MOST_AT_ONCE = 3;
/**
 * Both the gap of the bottom row and the margin below each of its parts.
 */
const GAP = 9;

/** An event in the chat: its tasks, and who has taken which. */
export function RolesMessage({ packet, summary, organizer, opening }: RolesMessageProps) {
  const { title, items } = packet;
  // The tasks of the summary win, as they can differ from the items the event began with. Until
  // then the items stand in as tasks that nobody has claimed.
  const tasks: SurpriseSummary['tasks'] =
    summary?.tasks ?? items.map(item => ({ title: item, claimed: false, conflict: false, mine: false, people: [] }));
  const rows = tasks.map((task, place) => (
    <RolesRow
      // biome-ignore lint/suspicious/noArrayIndexKey: tasks are only ever added
      key={place}
      id={`surprise-card-task-${place}`}
      title={task.title}
      detail={summary && claimOf(task)}
    />
  ));
  // Up to three tasks stand in a plain view, and from the fourth on they scroll within a fixed
  // height. The unread count is made a boolean before it decides anything, because a bare 0 would
  // be rendered as text outside a text element, which React Native refuses.
  return (
    <RolesCard id="together-experiment-message" style={styles.card}>
      <RolesRow
        variant="event"
        title={title}
        detail={t('Сговорились')}
        leading={<RolesArt kind="basket" width={52} height={48} radius={7} />}
      />
      {summary && (
        <RolesLabel small id="surprise-card-progress">
          {stateOf(summary)}
        </RolesLabel>
      )}
      {tasks.length > MOST_AT_ONCE ? (
        <ScrollView testID="surprise-card-tasks" nestedScrollEnabled persistentScrollbar style={styles.tasks}>
          {rows}
        </ScrollView>
      ) : (
        <View testID="surprise-card-tasks">{rows}</View>
      )}
      {summary?.pending && <RolesLabel small>{t('Сохранено. Ждём обновления истории…')}</RolesLabel>}
      {!!summary?.unread && (
        <RolesLabel small id="surprise-card-unread">
          {photoPointCounts(language(), 0, 0, summary.unread).updates}
        </RolesLabel>
      )}
      <WrappingRow gap={GAP} style={styles.foot}>
        {organizer !== '' && (
          <RolesLabel small id="surprise-card-organizer" style={styles.organizer}>
            {t('Организатор: {0}', [organizer])}
          </RolesLabel>
        )}
        {opening && (
          <View style={styles.opening}>
            <OpenButton {...opening} />
          </View>
        )}
      </WrappingRow>
    </RolesCard>
  );
}

/** Alone is drawn anew when something is opened over the chat: there may be many long cards. */
function OpenButton(press: PressableProps) {
  // disabled comes after the spread, so the context decides it even if the press props have a
  // value of their own.
  return (
    <RolesButton {...press} isSmall id="surprise-card-open" label={t('Открыть')} disabled={!useContext(CanOpenTools)} />
  );
}

/**
 * The words beside a task. When several people hold one task, their names are listed even if the
 * user is among them, as in "Аня · Олег", so that the clash can be seen. "Моё дело" appears only
 * while there is no conflict.
 */
function claimOf({ claimed, mine, conflict, people }: SurpriseSummary['tasks'][number]): string {
  if (!claimed) return t('Свободно');
  return mine && !conflict ? t('Моё дело') : people.join(' · ');
}

/**
 * The order sets what matters most: a conflict hides everything else, and an uncertain history
 * comes before any count, since its numbers can't be confirmed. Only then is it all distributed,
 * or for example 2 of 5.
 */
function stateOf({ tasks, uncertain, resolved, done, total }: SurpriseSummary): string {
  if (tasks.some(({ conflict }) => conflict)) return t('Одно дело выбрали несколько участников.');
  if (uncertain) return t('Часть действий отсутствует или удалена. Состояние пока нельзя подтвердить.');
  return resolved ? t('Все роли распределены') : t('Роли распределены: {0} из {1}', [done, total]);
}

const styles = StyleSheet.create({
  card: { minWidth: 188, width: '100%' },
  tasks: { maxHeight: 188 },
  foot: { alignItems: 'center', justifyContent: 'flex-end' },
  organizer: { flexShrink: 1, marginBottom: GAP, textAlign: 'right' },
  opening: { marginBottom: GAP },
});
