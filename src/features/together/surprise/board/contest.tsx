import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel, RolesSheet } from '../look/cards';
import { RolesGlyph } from '../look/glyph';
import { RolesRow } from '../look/row';
import { useRolesSkin } from '../look/skin';
import { BoardPage, type EventView } from './board-page';
import { namesOf, TaskPicture } from './tasks';

/** Several people have taken the same task at once: one of them gives way. */
export function Contest({ step, event, go, discuss }: EventView & { step: ExperimentStep }) {
  const { id } = useRolesSkin();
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
  const actions = (
    <>
      <View style={styles.free} />
      <RolesButton label={t(free ? 'Выбрать другое дело' : 'Дела')} onPress={() => go()} />
      {isMine ? (
        <RolesButton
          secondary
          id="roles-yield"
          label={t('Уступить дело')}
          disabled={event.isBlocked}
          onPress={() => event.act('release', step)}
        />
      ) : (
        <RolesButton secondary label={t('Обсудить в чате')} onPress={discuss} />
      )}
    </>
  );
  const hint = t('Одно дело выбрали несколько участников.');
  return (
    <BoardPage event={event} scene="conflict" title={t('Дело уже занято')} detail={hint}>
      {id === 'theatre' ? (
        <RolesSheet>
          <RolesLabel>{hint}</RolesLabel>
          {rows}
          {actions}
        </RolesSheet>
      ) : (
        <>
          <RolesCard>{rows}</RolesCard>
          {actions}
        </>
      )}
    </BoardPage>
  );
}

const styles = StyleSheet.create({
  free: { flexGrow: 1 },
  talk: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
});
