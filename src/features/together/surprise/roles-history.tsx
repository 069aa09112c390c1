/*
 * Lists past events as cards that can be opened, swiped or held. `swiped` names the row that is
 * moved aside and `leaving` the event about to be hidden, for which `HideEvent` is mounted. A
 * touch passes through three places: `keep` notes whether it began on the swiped row,
 * `onInteraction` closes that row if not, and `open` then ignores the press that did the closing.
 * The two refs carry this from one handler to the next without waiting for a drawing.
 */
import { useRef, useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { stepKey } from '@/model/activities/chat-steps';
import { SwipeContactRow } from '@/screens/people/rows/swipe-contact-row';
import { SurpriseHistoryDismissArea } from './dismiss-area';
import { eventPictures, HideEvent, type PastEvent, shortDate } from './hide-event';
import { RolesCard, RolesLabel } from './look/cards';
import { RolesGlyph } from './look/glyph';
import { RolesArt } from './look/pictures';
import { useRolesLook } from './look/roles-look';
import { RolesRow } from './look/row';
import { surpriseNoteForDisplay } from './note.words';

type RolesHistoryProps<Event> = { events: readonly Event[]; disabled: boolean; onOpen: (event: Event) => void };

/**
 * A message key can be the same in two chats, so the chat is part of it. Without that a swipe
 * would move both rows, and React would see the same key twice.
 */
const keyOf = ({ chat, thread }: PastEvent) => `${chat.contextKey} ${stepKey(thread.root)}`;

/** Events that the user has had part in. Swiped to the left, or held, one can be taken out of this list. */
export function RolesHistory<Event extends PastEvent>({ events, disabled, onOpen }: RolesHistoryProps<Event>) {
  const { events: look, px } = useRolesLook();
  // Key of the row that is moved aside, or empty. As there is one value, swiping a second row
  // closes the first.
  const [swiped, setSwiped] = useState('');
  const [leaving, setLeaving] = useState<Event>();
  const [error, setError] = useState('');
  /** The touch that closes a swiped row does nothing else. */
  const hasClosed = useRef(false);
  /** What lies behind a swiped row must still be there when the finger leaves it. */
  const isOnSwiped = useRef(false);

  // A plain function given to `map`, not a component, so it must not call hooks.
  const row = (event: Event) => {
    const { thread, room } = event;
    const key = keyOf(event);
    const { entry, packet } = thread.root;
    // The note of the event wins; the date on which it was begun is shown when there is none.
    const when = surpriseNoteForDisplay(packet.note) || shortDate(entry.message.time);
    const isOpen = swiped === key;
    const open = () => {
      // A press on the swiped row itself closes it and opens nothing. The mark is cleared in
      // either case, so it can't swallow a later press.
      if (!hasClosed.current && !isOpen) onOpen(event);
      hasClosed.current = false;
      setSwiped('');
    };
    const keep = () => {
      isOnSwiped.current = isOpen;
    };
    // The picture follows the place in the whole list and not in a group, and starts over at the
    // end: with 4 pictures, the event at place 5 would get the one at place 1. Holding a row asks
    // about hiding it directly, without a swipe.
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
          <RolesCard style={{ paddingHorizontal: px(look.card.side), paddingVertical: px(look.card.edge) }}>
            <RolesRow
              variant="event"
              id={`experiment-open-${entry.message.id}`}
              title={packet.title}
              detail={[when, room].filter(Boolean).join(' · ')}
              leading={
                <RolesArt kind={eventPictures[events.indexOf(event) % eventPictures.length]!} {...look.picture} />
              }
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
  // Headings need both kinds of events. With 2 of 5 open there are two groups, each in the order
  // of `events`; with 0 or 5 open the list stays undivided.
  const isGrouped = look.isGrouped && open.length > 0 && open.length < events.length;
  return (
    <SurpriseHistoryDismissArea
      testID="experiment-history"
      onInteraction={() => {
        // Must run after `keep` of the touched row, whose mark it reads here and clears below.
        // With a row swiped and the touch elsewhere, `hasClosed` becomes true and the coming press
        // is dropped.
        hasClosed.current = swiped !== '' && !isOnSwiped.current;
        if (!isOnSwiped.current) setSwiped('');
        isOnSwiped.current = false;
      }}
      style={{ gap: px(look.gap) }}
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
        <HideEvent
          event={leaving}
          events={events}
          disabled={disabled}
          onHidden={() => setSwiped('')}
          onClose={() => setLeaving(undefined)}
          onError={setError}
        />
      )}
    </SurpriseHistoryDismissArea>
  );
}
