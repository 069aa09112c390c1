import { Pressable, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesGlyph } from '../look/glyph';
import { RolesParts } from '../look/parts';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import { BoardPage, type EventView } from './board-page';
import { namesOf, TaskPicture } from './tasks';

/** Several people have taken the same task at once: one of them gives way. */
export function Contest({ step, event, go, discuss }: EventView & { step: ExperimentStep }) {
  const { pages } = useRolesLook();
  const isMine = step.claims.includes(event.own);
  const free = event.thread?.steps.find(({ claims }) => !claims.length);
  const rows = (
    <>
      <RolesRow
        variant="task"
        title={step.title}
        detail={namesOf(event, step.claims)}
        leading={<TaskPicture index={step.index} />}
        trailing={
          isMine && (
            <Pressable
              accessibilityRole="button"
              accessibilityLabel={t('Обсудить в чате')}
              onPress={discuss}
              style={styles.talk}
            >
              <RolesGlyph kind="chat" />
            </Pressable>
          )
        }
      />
      {free && (
        <RolesRow
          variant="task"
          title={free.title}
          detail={t('Свободно')}
          leading={<TaskPicture index={free.index} />}
        />
      )}
    </>
  );
  const buttons = (
    <>
      <RolesButton label={t(free ? 'Выбрать другое дело' : 'Дела')} onPress={() => go()} />
      {isMine ? (
        <RolesButton
          kind="secondary"
          id="roles-yield"
          label={t('Уступить дело')}
          disabled={event.isBlocked}
          onPress={() => event.act('release', step)}
        />
      ) : (
        <RolesButton kind="secondary" label={t('Обсудить в чате')} onPress={discuss} />
      )}
    </>
  );
  const hint = t('Одно дело выбрали несколько участников.');
  return (
    <BoardPage event={event} scene="conflict" title={t('Дело уже занято')} detail={hint}>
      <RolesParts page={pages.conflict} parts={{ hint: <RolesLabel>{hint}</RolesLabel>, tasks: rows, buttons }} />
    </BoardPage>
  );
}

const styles = StyleSheet.create({
  talk: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
});
