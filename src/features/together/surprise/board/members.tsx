/*
 * Lists those who take part in the event's thread, then names the people who are known to the
 * event but not among them. If there are such newcomers, a button starts again from the same
 * thread through `beginNew`.
 */
import { t } from '@/core/i18n/language';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesRow } from '../look/row';
import type { Experiment } from '../use-experiment';

/** Who takes part in an event, and who has come later. */
export function Members({ event }: { event: Experiment }) {
  const { thread, people, own, nameOf, isFree } = event;
  // Without a thread nobody counts as taking part, so all of `people` would land among the others.
  const taking = thread?.present ?? [];
  const others = people.filter(({ publicKey }) => !taking.includes(publicKey));
  // Somebody in the thread may not be in `people`; the row then still has a name from `nameOf`,
  // but no photo and no remark.
  const personOf = (key: string) => people.find(({ publicKey }) => publicKey === key);
  return (
    <>
      {taking.map(key => (
        <RolesRow
          key={key}
          variant="contact"
          title={key === own ? t('Вы') : nameOf(key)}
          detail={personOf(key)?.isStranger ? t('нет у тебя в контактах') : undefined}
          leading={<Avatar name={nameOf(key)} photo={personOf(key)?.photo} size={32} />}
        />
      ))}
      {others.length > 0 && (
        <>
          <RolesLabel small id="experiment-newcomers">
            {t('Пришли позже: {0}', [others.map(({ name }) => name).join(', ')])}
          </RolesLabel>
          <RolesButton
            kind="link"
            id="experiment-begin-anew"
            label={t('Начать заново со всеми')}
            disabled={!isFree}
            onPress={() => event.beginNew(thread)}
          />
        </>
      )}
    </>
  );
}
