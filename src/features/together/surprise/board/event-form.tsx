import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import {
  EXPERIMENT_MAX_ITEMS,
  EXPERIMENT_NOTE_LIMIT,
  EXPERIMENT_TITLE_LIMIT,
} from '@/model/activities/experiment/packet';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel } from '../look/cards';
import { RolesInput } from '../look/fields';
import { RolesGlyph } from '../look/glyph';
import type { HeadingInput } from '../look/heading';
import { RolesArt } from '../look/pictures';
import { RolesRow } from '../look/row';
import { useRolesSkin } from '../look/skin';
import { memberCount } from '../member-count.words';
import type { Experiment } from '../use-experiment';
import { noteOf } from '../use-experiment-draft';
import { BoardPage, type EventView } from './board-page';
import { RolesEditableTask } from './editable-task';
import { PeopleStrip } from './people-strip';

/** Where somebody writes down a new event, and sees who will get it. */
export function EventForm(view: EventView) {
  const { event } = view;
  const { id } = useRolesSkin();
  const [hasDetails, setDetails] = useState(false);
  const { draft, edit, isFree, room } = event;
  const title: HeadingInput = {
    id: 'experiment-title',
    label: t('Название события'),
    value: draft.title,
    onChangeText: text => edit({ title: text }),
    maxLength: EXPERIMENT_TITLE_LIMIT,
    editable: isFree,
  };
  const note: HeadingInput = {
    id: 'experiment-note-input',
    label: t('Когда и где'),
    value: draft.note,
    onChangeText: text => edit({ note: text }),
    maxLength: EXPERIMENT_NOTE_LIMIT,
    editable: isFree,
  };
  const publish = (
    <RolesButton
      key={event.audience}
      id="experiment-create"
      label={t('Опубликовать')}
      disabled={!event.canPublish}
      onPress={event.publish}
    />
  );
  const heading = { event, scene: 'form', title: draft.title.trim() || t('Новое событие') } as const;
  if (id === 'workshop' || id === 'garden') {
    const isWorkshop = id === 'workshop';
    const tasks = <Tasks {...view} />;
    const members = <Members event={event} />;
    return (
      <BoardPage
        {...heading}
        titleInput={title}
        detail={isWorkshop ? '' : room}
        detailInput={isWorkshop ? note : undefined}
      >
        <RolesCard id="experiment-create-board">
          {isWorkshop ? (
            tasks
          ) : (
            <>
              <RolesInput {...note} />
              {members}
            </>
          )}
        </RolesCard>
        <RolesCard>{isWorkshop ? members : tasks}</RolesCard>
        {publish}
        <Comments {...view} />
      </BoardPage>
    );
  }
  const isTheatre = id === 'theatre';
  const plan = (
    <View testID="experiment-create-board" style={styles.plan}>
      <RolesLabel bold>{title.label}</RolesLabel>
      <RolesInput {...title} />
      {!isTheatre && <RolesInput {...note} />}
      <Tasks {...view} />
      {isTheatre && (
        <>
          <Members event={event} />
          <RolesButton
            compact
            secondary
            variant="link"
            id="roles-edit-details"
            label={note.label}
            onPress={() => setDetails(!hasDetails)}
          />
          {hasDetails && (
            <>
              <RolesInput {...note} />
              <Comments {...view} />
            </>
          )}
        </>
      )}
    </View>
  );
  return (
    <BoardPage {...heading} title={t('Новое событие')} isHeadingFixed={isTheatre} footer={publish}>
      {plan}
      {!isTheatre && (
        <>
          <RolesCard>
            <Members event={event} />
          </RolesCard>
          <Comments {...view} />
        </>
      )}
    </BoardPage>
  );
}

function Tasks({ event, go }: EventView) {
  const { px } = useRolesSkin();
  const { draft, edit, isFree } = event;
  const { items } = draft;
  return (
    <View style={{ gap: px(6) }}>
      <View style={styles.row}>
        <RolesLabel bold>{t('Дела')}</RolesLabel>
        <RolesButton
          compact
          secondary
          variant="link"
          id="experiment-example"
          label={t('Пример дел')}
          disabled={!isFree}
          onPress={() => go('example')}
        />
      </View>
      {items.map((item, index) => (
        <RolesEditableTask
          // biome-ignore lint/suspicious/noArrayIndexKey: what is written goes from line to line, the lines stay
          key={index}
          id={`experiment-item-${index}`}
          label={t('Дела {0}', [index + 1])}
          value={item}
          index={index}
          count={items.length}
          editable={isFree}
          onEdit={text => edit({ items: items.with(index, text) })}
          onMove={by => edit({ items: moved(items, index, by) })}
          onRemove={items.length > 1 ? () => edit({ items: items.toSpliced(index, 1) }) : undefined}
        />
      ))}
      {items.length < EXPERIMENT_MAX_ITEMS && (
        <RolesButton
          secondary
          id="experiment-add-item"
          label={`+ ${t('Добавить дело')}`}
          disabled={!isFree}
          onPress={() => edit({ items: [...items, ''] })}
        />
      )}
    </View>
  );
}

/** The list with an entry in its neighbour's place, and that in the entry's. */
export function moved(items: readonly string[], index: number, by: -1 | 1): readonly string[] {
  const neighbour = items[index + by];
  return neighbour === undefined ? items : items.with(index + by, items[index]!).with(index, neighbour);
}

function Members({ event }: { event: Experiment }) {
  const language = useLanguage();
  const { id, px } = useRolesSkin();
  const [isOpen, setOpen] = useState(false);
  const isFolded = id === 'theatre' || id === 'print';
  return (
    <View style={{ gap: px(8) }}>
      <RolesLabel bold>{t('Участники')}</RolesLabel>
      {isFolded && (
        <RolesRow
          id="roles-edit-roster"
          title={event.room || t('Участники')}
          detail={memberCount(language, event.people.length)}
          leading={
            id === 'theatre' ? (
              <RolesArt folder="roles-surfaces" kind="groupInk" width={44} height={44} />
            ) : (
              <RolesGlyph kind="group" />
            )
          }
          trailing={<RolesGlyph kind="next" />}
          onPress={() => setOpen(!isOpen)}
        />
      )}
      {(isOpen || !isFolded) && <PeopleStrip event={event} />}
    </View>
  );
}

/** More to the note, piece by piece. */
function Comments({ event, unfolded, toggle }: EventView) {
  const { draft, edit, isFree } = event;
  const { comment, comments } = draft;
  const rest = noteOf({ ...draft, comment: '' });
  const room = Math.max(0, EXPERIMENT_NOTE_LIMIT - rest.length - (rest ? ' · '.length : 0));
  return (
    <>
      <RolesButton
        compact
        secondary
        variant="link"
        id="roles-show-comment"
        label={t('Ваша записка…')}
        disabled={!isFree}
        onPress={() => toggle('comment')}
      />
      {unfolded.comment && (
        <RolesCard>
          {comments.map((text, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are only ever added, and may say the same
            <RolesLabel key={place} id="experiment-draft-comment">
              {text}
            </RolesLabel>
          ))}
          <RolesInput
            id="experiment-comment-input"
            label={t('Ваша записка…')}
            value={comment}
            onChangeText={text => edit({ comment: text })}
            maxLength={room}
          />
          <RolesButton
            id="experiment-comment-add"
            label={t('Добавить записку')}
            disabled={!isFree || !comment.trim() || comment.trim().length > room}
            onPress={() => edit({ comments: [...comments, comment.trim()], comment: '' })}
          />
        </RolesCard>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  plan: { gap: 8 },
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
});
