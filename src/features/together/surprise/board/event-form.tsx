/*
 * Lays out the page on which a new event is composed, out of pieces that the current look
 * arranges. The draft lives in the event, so the fields read from it and write back through
 * `edit`. The pieces are built up front under fixed names, and the look's form page picks from
 * them by name. A title or note that has no place among those parts is handed to the page as an
 * input for its heading instead.
 */
import { type ReactNode, useState } from 'react';
import { t } from '@/core/i18n/language';
import { EXPERIMENT_NOTE_LIMIT, EXPERIMENT_TITLE_LIMIT } from '@/model/activities/experiment/packet';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesInput } from '../look/fields';
import type { HeadingInput } from '../look/heading-lines';
import { hasPart, partAtEnd, RolesParts } from '../look/parts';
import { useRolesLook } from '../look/roles-look';
import { BoardPage, type EventView } from './board-page';
import { Comments } from './comments';
import { Roster } from './roster';
import { TaskFields } from './task-fields';

/** Where somebody writes down a new event, and sees who will get it. */
export function EventForm(view: EventView) {
  const { event } = view;
  const { page, pages } = useRolesLook();
  const { form } = pages;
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
  // Keeps the title field in one place. If the form page has a title part, the heading shows the
  // fixed name; otherwise the heading gets the input and shows the trimmed draft title, falling
  // back to the fixed name while that is blank.
  const hasTitle = hasPart(form, 'title');
  const name = t('Новое событие');
  const comments = <Comments {...view} />;
  // `details` folds away the same note and comments that `note` and `comments` show openly. The
  // key on the publish button mounts it anew when the audience changes, so state inside it isn't
  // carried over to other people.
  const parts = {
    title: (
      <>
        <RolesLabel bold>{title.label}</RolesLabel>
        <RolesInput {...title} />
      </>
    ),
    note: <RolesInput {...note} />,
    tasks: <TaskFields {...view} />,
    members: <Roster event={event} />,
    roster: <Roster isFolded event={event} />,
    details: (
      <Details label={note.label}>
        <RolesInput {...note} />
        {comments}
      </Details>
    ),
    comments,
    publish: (
      <RolesButton
        key={event.audience}
        id="experiment-create"
        label={t('Опубликовать')}
        disabled={!event.canPublish}
        onPress={event.publish}
      />
    ),
  };
  const end = partAtEnd(form);
  return (
    <BoardPage
      event={event}
      scene="form"
      title={(!hasTitle && draft.title.trim()) || name}
      titleInput={hasTitle ? undefined : title}
      detail={room}
      detailInput={hasPart(form, 'note') ? undefined : note}
      isHeadingFixed={page.hasClip}
      footer={end && parts[end]}
    >
      <RolesParts page={form} parts={parts} ids={{ tasks: 'experiment-create-board' }} />
    </BoardPage>
  );
}

/** Unfolds what not every event needs. */
function Details({ label, children }: { label: string; children: ReactNode }) {
  // Folding unmounts the children, yet a typed note survives because it is in the draft and not in
  // the input.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <RolesButton kind="link" id="roles-edit-details" label={label} onPress={() => setOpen(!isOpen)} />
      {isOpen && children}
    </>
  );
}
