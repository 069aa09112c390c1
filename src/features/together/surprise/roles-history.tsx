import { type ReactNode, useRef, useState } from 'react';
import { View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { stepKey } from '@/model/activities/chat-steps';
import type { ExperimentThread } from '@/model/activities/experiment/threads';
import { SwipeContactRow } from '@/screens/people/rows/swipe-contact-row';
import { useTask } from '@/ui/kit/hooks/use-task';
import { RolesConfirm } from './board/confirm';
import { SurpriseHistoryDismissArea } from './dismiss-area';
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

type RolesHistoryProps<Event> = { events: readonly Event[]; disabled: boolean; onOpen: (event: Event) => void };

const shortDate = dateWriter({ day: 'numeric', month: 'short' });
const keyOf = ({ chat, thread }: PastEvent) => `${chat.contextKey} ${stepKey(thread.root)}`;

const pictures = ['basket', 'tools', 'plant'];
const rows = {
  workshop: { gap: 3, picture: { width: 72, height: 59, radius: 3 } },
  theatre: { gap: 10, picture: { width: 76, height: 65, radius: 8 } },
  garden: { gap: 5, picture: { width: 94, height: 88, radius: 8 } },
  print: { gap: 5, picture: { width: 78, height: 66, radius: 3 } },
};

/** Events that the user has had part in. Swiped to the left, or held, one can be taken out of this list. */
export function RolesHistory<Event extends PastEvent>({ events, disabled, onOpen }: RolesHistoryProps<Event>) {
  const { id, px } = useRolesSkin();
  const [swiped, setSwiped] = useState('');
  const [leaving, setLeaving] = useState<Event>();
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  /** The touch that closes a swiped row does nothing else. */
  const hasClosed = useRef(false);
  /** What lies behind a swiped row must still be there when the finger leaves it. */
  const isOnSwiped = useRef(false);
  const { gap, picture } = rows[id];

  const row = (event: Event) => {
    const { thread, room } = event;
    const key = keyOf(event);
    const { entry, packet } = thread.root;
    const when = surpriseNoteForDisplay(packet.note) || shortDate(entry.message.time);
    const isOpen = swiped === key;
    const open = () => {
      if (!hasClosed.current && !isOpen) onOpen(event);
      hasClosed.current = false;
      setSwiped('');
    };
    const keep = () => {
      isOnSwiped.current = isOpen;
    };
    return (
      <View key={key} onTouchStart={keep} onPointerDown={keep}>
        <SwipeContactRow
          name={packet.title}
          backgroundColor="transparent"
          actionText={t('Скрыть у меня')}
          deleteLabel={`${t('Скрыть у меня')} · ${packet.title}`}
          open={isOpen}
          disabled={disabled}
          onReveal={isRevealed => setSwiped(isRevealed ? key : '')}
          onDelete={() => setLeaving(event)}
        >
          <RolesCard style={id === 'workshop' ? padding(px, 12, 9) : padding(px, 6, 5)}>
            <RolesRow
              variant="event"
              id={`experiment-open-${entry.message.id}`}
              title={packet.title}
              detail={[when, room].filter(Boolean).join(' · ')}
              leading={<RolesArt kind={pictures[events.indexOf(event) % pictures.length]!} {...picture} />}
              trailing={<RolesGlyph kind="next" />}
              disabled={disabled}
              onPress={open}
              onLongPress={() => setLeaving(event)}
            />
          </RolesCard>
        </SwipeContactRow>
      </View>
    );
  };
  const open = events.filter(({ thread }) => !thread.resolved);
  const isGrouped = id === 'garden' && open.length > 0 && open.length < events.length;
  return (
    <SurpriseHistoryDismissArea
      testID="experiment-history"
      onInteraction={() => {
        hasClosed.current = swiped !== '' && !isOnSwiped.current;
        if (!isOnSwiped.current) setSwiped('');
        isOnSwiped.current = false;
      }}
      style={{ gap: px(gap) }}
    >
      {!events.length && <RolesLabel outside>{t('Здесь появятся ваши события.')}</RolesLabel>}
      {error !== '' && (
        <RolesLabel outside accessibilityRole="alert">
          {t(error)}
        </RolesLabel>
      )}
      {isGrouped ? (
        <>
          <RolesLabel small>{t('Нужны исполнители')}</RolesLabel>
          {open.map(row)}
          <RolesLabel small>{t('Все роли распределены')}</RolesLabel>
          {events.filter(({ thread }) => thread.resolved).map(row)}
        </>
      ) : (
        events.map(row)
      )}
      {leaving && (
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
              await hideEvent(leaving.chat, stepKey(leaving.thread.root));
              setLeaving(undefined);
              setSwiped('');
            }, setError)
          }
          onCancel={() => setLeaving(undefined)}
          preview={<Preview event={leaving} events={events} />}
        />
      )}
    </SurpriseHistoryDismissArea>
  );
}

const padding = (px: (units: number) => number, horizontal: number, vertical: number) => ({
  paddingHorizontal: px(horizontal),
  paddingVertical: px(vertical),
});

/** The event that is about to leave the list. */
function Preview({ event, events }: { event: PastEvent; events: readonly PastEvent[] }) {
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
            leading={<RolesArt kind={pictures[place]!} {...size} />}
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
