import { t } from '@/core/i18n/language';
import { EXPERIMENT_ITEM_LIMIT, EXPERIMENT_MAX_SURPRISE_ITEMS } from '@/model/activities/experiment/packet';
import { RolesButton } from '../look/button';
import { RolesCard } from '../look/cards';
import { RolesInput } from '../look/fields';
import type { Experiment } from '../use-experiment';
import { areTasks } from '../use-experiment-draft';

/** Whether the event can have one more task. */
export const hasRoom = ({ thread }: Experiment): boolean =>
  !!thread && !thread.resolved && thread.steps.length < EXPERIMENT_MAX_SURPRISE_ITEMS;

export function AddTaskCard({ event }: { event: Experiment }) {
  const { thread, input, setInput, act, isBlocked } = event;
  if (!thread || thread.resolved) return null;
  const isNew = areTasks([input]) && thread.steps.every(({ title }) => areTasks([title, input]));
  return (
    <RolesCard id="experiment-append-task">
      <RolesInput
        id="experiment-append-input"
        label={t('Добавить дело')}
        value={input}
        onChangeText={setInput}
        maxLength={EXPERIMENT_ITEM_LIMIT}
        editable={!isBlocked}
      />
      <RolesButton
        id="experiment-append-send"
        label={t('Добавить дело')}
        disabled={isBlocked || !isNew}
        onPress={() => act('add')}
      />
    </RolesCard>
  );
}
