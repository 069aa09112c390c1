/*
 * Draws the rows of tasks on a board, both while they can still be taken and once all are given
 * out. What a row says follows from its claims: none, one or a conflict. The look's `holder` then
 * decides whether the name goes into the title, the line below or the end of the row. Claiming
 * acts on the event straight away, whereas a task of one's own or a contested one opens its page
 * through `go`.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import { refKey } from '@/model/activities/packet-text';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesArt } from '../look/pictures';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import type { Experiment } from '../use-experiment';
import type { EventView } from './board-page';

/** Names a task also when others come before it. */
export const stepId = ({ index, item }: ExperimentStep): string => (item ? refKey(item) : String(index));

/**
 * Keeps the order of the claims and puts "Вы" in place of the user's own name.
 */
export const namesOf = ({ own, nameOf }: Experiment, keys: readonly string[]): string =>
  keys.map(key => (key === own ? t('Вы') : nameOf(key))).join(' · ');

const pictures = ['cup', 'rug', 'fruit', 'bowl', 'stool'];
/**
 * Starts over after the last picture: index 7 gives 7 % 5 = 2, "fruit". The remainder is within
 * the list for any index from 0 up, which is why the result is asserted.
 */
export const taskPicture = (index: number): string => pictures[index % pictures.length]!;

/** Some looks have a picture for each task. */
export function TaskPicture({ index }: { index: number }) {
  const { picture } = useRolesLook().tasks;
  return picture ? <RolesArt kind={taskPicture(index)} {...picture} radius={5} /> : null;
}

type TaskRowProps = Pick<EventView, 'event' | 'go'> & { step: ExperimentStep };

/** A task that can be taken, and who has it. */
export function TaskRow({ event, go, step }: TaskRowProps) {
  const { holder } = useRolesLook().tasks;
  const { index, title, claims, conflict } = step;
  const names = namesOf(event, claims);
  // Being one of several claimants doesn't make the task the user's own.
  const isMine = claims.length === 1 && claims[0] === event.own;
  const isTaken = claims.length === 1;
  // Only these two looks put the holder at the end of the row, where the button would be.
  const hasHolder = isTaken && (holder === 'name' || holder === 'face');
  // A conflict comes first and names everybody involved; then the user's own claim, then somebody
  // else's, and what remains is free.
  const detail = conflict ? names : isMine ? t('Вы') : isTaken ? `${t('Берёт')} · ${names}` : t('Свободно');
  const open = () => go(conflict ? 'conflict' : 'mine', step);
  // Shared by the buttons below, so a task keeps one id whichever of them is shown. `as const`
  // keeps `kind` a literal type; the button for one's own task overrides it after the spread.
  const button = {
    id: `experiment-claim-${index}`,
    hint: title,
    kind: 'take',
    disabled: event.isBlocked,
  } as const;
  // For a task with one holder the detail is blanked unless the look is "line", as the name
  // already stands in the title or at the end. Somebody else's task gets no button at all.
  return (
    <RolesRow
      variant="task"
      id={`experiment-role-${index}`}
      title={holder === 'title' && isTaken ? `${title} — ${names}` : title}
      detail={isTaken && holder !== 'line' ? '' : detail}
      leading={<TaskPicture index={index} />}
      trailing={
        conflict ? (
          <RolesButton {...button} label={t('Дело уже занято')} onPress={open} />
        ) : hasHolder ? (
          <Holder
            id={button.id}
            hint={title}
            event={event}
            claims={claims}
            open={isMine && !event.isBlocked ? open : undefined}
          />
        ) : isMine ? (
          <RolesButton {...button} kind="mine" label={t('Моё дело')} onPress={open} />
        ) : (
          !isTaken && <RolesButton {...button} label={t('Беру')} onPress={() => event.act('claim', step)} />
        )
      }
    />
  );
}

/** A task of an event in which all are taken. */
export function GivenTaskRow({ event, go, step }: TaskRowProps) {
  // No claiming here: a row can be pressed only by someone who holds the task, and it leads to
  // their own page.
  const { holder } = useRolesLook().tasks;
  const { index, title, claims } = step;
  return (
    <RolesRow
      variant="task"
      id={`experiment-role-${index}`}
      title={holder === 'title' ? `${title} — ${namesOf(event, claims)}` : title}
      leading={<TaskPicture index={index} />}
      trailing={holder !== 'title' && <Holder event={event} claims={claims} />}
      onPress={claims.includes(event.own) ? () => go('mine', step) : undefined}
    />
  );
}

type HolderProps = {
  event: Experiment;
  claims: readonly string[];
  /**
   * Without it the holder is plain content and not a button, as for other people's tasks or while
   * the event is blocked.
   */
  open?: (() => void) | undefined;
  id?: string;
  hint?: string;
};

function Holder({ event, claims, open, id, hint }: HolderProps) {
  const { tasks, px } = useRolesLook();
  // The face is that of the first claim, while the names cover all claims. Someone who isn't in
  // `people` gets a dash for the avatar's name and no photo.
  const person = event.people.find(({ publicKey }) => publicKey === claims[0]);
  const content = (
    <>
      {tasks.holder === 'face' && <Avatar name={person?.name ?? '—'} photo={person?.photo} size={px(32)} />}
      <RolesLabel small lines={2} style={styles.name}>
        {namesOf(event, claims)}
      </RolesLabel>
    </>
  );
  const place = [styles.holder, { gap: px(6), maxWidth: px(140) }];
  return open ? (
    <Pressable
      testID={id}
      accessibilityRole="button"
      accessibilityLabel={t('Моё дело')}
      {...hintProps(hint)}
      onPress={open}
      style={place}
    >
      {content}
    </Pressable>
  ) : (
    <View style={place}>{content}</View>
  );
}

const styles = StyleSheet.create({
  holder: { flexDirection: 'row', alignItems: 'center', minHeight: 44 },
  name: { flexShrink: 1, minWidth: 0 },
});
