/*
 * Asks whether an event should leave the user's own list, with a small preview of what the
 * question is about. Accepting stores the mark first, then closes the question and tells the
 * caller. The look decides the preview: none, the list with this event on top, or the event alone
 * with its latest change. That change is found by going through the thread's actions for the
 * newest one that has a title here.
 */
import type { ReactNode } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { stepKey } from '@/model/activities/chat-steps';
import type { ExperimentThread } from '@/model/activities/experiment/threads';
import { useTask } from '@/ui/kit/hooks/use-task';
import { RolesConfirm } from './board/confirm';
import { hideEvent } from './hidden-events';
import { RolesCard, RolesLabel } from './look/cards';
import { RolesGlyph } from './look/glyph';
import { RolesHeading } from './look/heading';
import { RolesPage } from './look/page';
import { RolesArt } from './look/pictures';
import { useRolesLook } from './look/roles-look';
import { RolesRow } from './look/row';
import { surpriseNoteForDisplay } from './note.words';

/** An event, and where people plan it. */
export type PastEvent = { chat: OpenChat; room: string; thread: ExperimentThread };

/**
 * Picked by place in a list. The preview shows two events at most, so its places stay within these
 * three.
 */
export const eventPictures = ['basket', 'tools', 'plant'];
export const shortDate = dateWriter({ day: 'numeric', month: 'short' });

type HideEventProps = {
  event: PastEvent;
  /** All of the list. */
  events: readonly PastEvent[];
  /**
   * Blocks the question from outside, apart from the busy state that hiding itself brings.
   */
  disabled: boolean;
  onHidden: () => void;
  onClose: () => void;
  onError: (text: string) => void;
};

/** Asks whether an event is to leave the user's list. */
export function HideEvent({ event, events, disabled, onHidden, onClose, onError }: HideEventProps) {
  const { isBusy, run } = useTask();
  return (
    <RolesConfirm
      id="experiment-delete-confirm"
      scene="hide"
      navTitle={t('События')}
      title={t('Скрыть событие у меня?')}
      detail={t('У остальных участников и в чате карточка останется.')}
      accept={t('Скрыть у меня')}
      cancel={t('Оставить')}
      disabled={disabled}
      busy={isBusy}
      onAccept={() =>
        run(async () => {
          // The mark is awaited before anything closes. If storing it fails, the two calls below
          // don't run, so the question stays open and the error goes to onError. The key is that
          // of the thread's first message, which stands for the whole event.
          await hideEvent(event.chat, stepKey(event.thread.root));
          onClose();
          onHidden();
        }, onError)
      }
      onCancel={onClose}
      preview={<Preview event={event} events={events} />}
    />
  );
}

/** What the question is about: the list, or what is known of the event. */
function Preview({ event, events }: { event: PastEvent; events: readonly PastEvent[] }) {
  const { hiding } = useRolesLook();
  if (hiding.over === 'page') return null;
  const isAlone = hiding.over === 'event';
  // The event comes first, then one other: for B out of A, B and C, this gives B and A. Events are
  // compared by identity, so the one asked about should be the very object from the list, or it
  // would appear twice.
  const shown = isAlone ? [event] : [event, ...events.filter(other => other !== event)].slice(0, 2);
  // The detail is the readable note, or the room when the note is empty. The latest change is
  // added only for the event alone, where there is no second card.
  return (
    <RolesPage id="experiment-hide-preview" scene="hide">
      <RolesHeading scene="hide" title={t(isAlone ? 'История события' : 'События')} />
      {shown.map(({ thread: { root }, room }, place) => (
        <RolesCard key={stepKey(root)}>
          <RolesRow
            variant="event"
            title={root.packet.title}
            detail={surpriseNoteForDisplay(root.packet.note) || room}
            leading={<RolesArt kind={eventPictures[place]!} {...hiding.picture} />}
            trailing={<RolesGlyph kind="next" />}
          />
        </RolesCard>
      ))}
      {isAlone && <LatestChange thread={event.thread} />}
    </RolesPage>
  );
}

/**
 * Actions without an entry, such as done, give undefined and are passed over when the latest
 * change is looked for.
 */
const changes: { readonly [action: string]: string | undefined } = {
  add: 'Добавлено дело',
  claim: 'Дело выбрано',
  release: 'Дело освобождено',
};

/**
 * Finds the newest change by time, whatever the order of the actions. With the start at 10, an
 * added task at 20 and a claim at 15, the added task is shown.
 */
function LatestChange({ thread: { root, actions, participants } }: { thread: ExperimentThread }): ReactNode {
  // The creation of the event is the first candidate, so there is something to show even without
  // any action. An action has to be strictly newer to replace it, and of two with the same time
  // the first one stays.
  let latest = { entry: root.entry, title: 'Событие создано', text: '' };
  for (const { entry, packet } of actions) {
    const title = changes[packet.action];
    if (title && entry.message.time > latest.entry.message.time) latest = { entry, title, text: packet.text };
  }
  const { author, message } = latest.entry;
  // Undefined when the author isn't among the participants. The detail then leaves the name out,
  // as it does with an empty text, so no stray separator remains.
  const name = participants.find(({ publicKey }) => publicKey === author)?.name;
  return (
    <>
      <RolesLabel small>{t('Изменения')}</RolesLabel>
      <RolesCard>
        <RolesRow
          title={t(latest.title)}
          detail={[latest.text, name, shortDate(message.time)].filter(Boolean).join(' · ')}
          leading={<RolesGlyph kind="group" />}
        />
      </RolesCard>
    </>
  );
}
