import type { ReactNode } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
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
import { RolesRow } from './look/row';
import { useRolesSkin } from './look/skin';
import { surpriseNoteForDisplay } from './note.words';

/** An event, and where people plan it. */
export type PastEvent = { chat: OpenChat; room: string; thread: ExperimentThread };

export const eventPictures = ['basket', 'tools', 'plant'];
export const shortDate = dateWriter({ day: 'numeric', month: 'short' });

type HideEventProps = {
  event: PastEvent;
  /** All of the list. */
  events: readonly PastEvent[];
  disabled: boolean;
  onHidden: () => void;
  onClose: () => void;
  onError: (text: string) => void;
};

/** Asks whether an event is to leave the user's list. */
export function HideEvent({ event, events, disabled, onHidden, onClose, onError }: HideEventProps) {
  useLanguage();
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

/** The event that is about to leave the list. */
function Preview({ event, events }: { event: PastEvent; events: readonly PastEvent[] }) {
  useLanguage();
  const { id } = useRolesSkin();
  const isGarden = id === 'garden';
  const shown = isGarden ? [event] : [event, ...events.filter(other => other !== event)].slice(0, 2);
  const size = isGarden ? { width: 82, height: 74 } : { width: 68, height: 58 };
  return (
    <RolesPage id="experiment-hide-preview" scene="hide">
      <RolesHeading scene="hide" title={t(isGarden ? 'История события' : 'События')} />
      {shown.map(({ thread: { root }, room }, place) => (
        <RolesCard key={stepKey(root)}>
          <RolesRow
            variant="event"
            title={root.packet.title}
            detail={surpriseNoteForDisplay(root.packet.note) || room}
            leading={<RolesArt kind={eventPictures[place]!} {...size} />}
            trailing={<RolesGlyph kind="next" />}
          />
        </RolesCard>
      ))}
      {isGarden && <LatestChange thread={event.thread} />}
    </RolesPage>
  );
}

const changes: { readonly [action: string]: string | undefined } = {
  add: 'Добавлено дело',
  claim: 'Дело выбрано',
  release: 'Дело освобождено',
};

function LatestChange({ thread: { root, actions, participants } }: { thread: ExperimentThread }): ReactNode {
  useLanguage();
  let latest = { entry: root.entry, title: 'Событие создано', text: '' };
  for (const { entry, packet } of actions) {
    const title = changes[packet.action];
    if (title && entry.message.time > latest.entry.message.time) latest = { entry, title, text: packet.text };
  }
  const { author, message } = latest.entry;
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
