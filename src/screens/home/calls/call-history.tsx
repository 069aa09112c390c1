/*
 * Shows the call log as a searchable list and carries out what its rows and toolbar ask for. The
 * entries come from the hub, are narrowed by the filter that the parent owns, and are matched with
 * contacts by public key as each row is drawn. At most one row is revealed at a time, remembered
 * by its key rather than by its position. Deleting one call runs as a task that disables the rows
 * meanwhile; clearing first takes a snapshot and asks in a dialog.
 */
import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { type CallLogEntry, isMissedCall } from '@/calls/state/call-log-entry';
import { filterCallLogs } from '@/calls/state/call-log-filter';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { TutorialTarget } from '@/screens/shell/tutorial-targets';
import { SearchField } from '@/ui/kit/controls/search-field';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useTask } from '@/ui/kit/hooks/use-task';
import { passingTaps } from '@/ui/kit/keyboard/passing-taps';
import { g } from '@/ui/kit/pages/page-styles';
import { RowList } from '@/ui/kit/pages/row-list';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackgroundDismiss } from '@/ui/kit/windows/background-tap';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useListPlace } from '../home-view';
import type { CallFilter } from './call-filter';
import { CallRow } from './call-row';
import { CallHistoryToolbar } from './call-toolbar';
import { CallHistoryClearConfirmation } from './clear-dialog';
import { missedCalls } from './missed-call-count';

type CallHistoryProps = {
  contacts: readonly Contact[];
  filter: CallFilter;
  onFilter: (filter: CallFilter) => void;
  onOpen: (contact: Contact) => void;
  onCall: (contact: Contact, isVideo: boolean) => void;
  onFavorite: (contact: Contact) => void;
  /** Shows why something failed, a text still to be translated; the empty one takes it away. */
  say: (failure: string) => void;
  /** Above the list. */
  notices: ReactNode;
};

// With the usual 250 a hard fling runs into blank space.
const DRAWN_AHEAD = 600;
/**
 * One shared array, so that the memo of the shown calls doesn't see a new dependency at every
 * render while there is no hub.
 */
const NO_CALLS: readonly CallLogEntry[] = [];

/** The calls of the last time, the newest first. */
export function CallHistory(props: CallHistoryProps) {
  const { contacts, filter, onFilter, say, notices } = props;
  const { query, missedOnly } = filter;
  const messenger = useMessengerSource();
  const calls = useHub(hub => hub?.callLog.entries) ?? NO_CALLS;
  const missed = useHub(missedCalls);
  const isVisible = useAppVisible();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a call that is missed meanwhile is seen here, too
  useEffect(() => {
    if (isVisible) messenger.current().hub?.alerts.dismissHomeCallAlerts();
  }, [messenger, isVisible, missed]);
  // Rows look up their contact by the peer of the call. A peer that is no longer among the
  // contacts yields undefined, which CallRow accepts.
  const people = useMemo(() => new Map(contacts.map(contact => [contact.publicKey, contact])), [contacts]);
  const shown = useMemo(() => filterCallLogs(calls, contacts, query, missedOnly), [calls, contacts, query, missedOnly]);
  // The key of the row whose delete button is shown, undefined when all are closed.
  const [revealed, setRevealed] = useState<string>();
  // What is to be cleared, fixed when the question is asked. A call that arrives while the dialog
  // is open is neither counted nor deleted, and the deletion goes to the hub that the calls were
  // taken from.
  const [clearing, setClearing] = useState<{ hub: Messenger; calls: readonly CallLogEntry[] }>();
  const { isBusy, run } = useTask();
  const place = useListPlace('callOffset');
  const closeRow = () => setRevealed(undefined);
  // Checked against the shown calls, as the revealed one may have been deleted or filtered out
  // while its key is still remembered.
  const isRevealing = shown.some(entry => callKey(entry) === revealed);
  useBackgroundDismiss(isRevealing, closeRow);

  const open = useSteadyHandler((contact: Contact) => {
    closeRow();
    props.onOpen(contact);
  });
  const call = useSteadyHandler(props.onCall);
  const changeFavorite = useSteadyHandler(props.onFavorite);
  // A row that closes may report it after another one has opened. If A is revealed, then B, and A
  // now says it is closed, the keys differ and B stays open.
  const reveal = useSteadyHandler((entry: CallLogEntry, isOpen: boolean) => {
    if (isOpen) setRevealed(callKey(entry));
    else if (revealed === callKey(entry)) closeRow();
  });
  const deleteCall = useSteadyHandler((entry: CallLogEntry) => {
    closeRow();
    // The hub is looked up when the task runs. Without one nothing is deleted and nothing fails.
    void run(async () => messenger.current().hub?.callLog.deleteCallLogs([entry]), say);
  });
  const askToClear = () => {
    const { hub } = messenger.current();
    closeRow();
    // Takes the calls that are shown, not the whole log: with a search for a name, only the
    // matches are cleared.
    if (hub) setClearing({ hub, calls: shown });
  };

  // The tutorial hint needs a single missed call to point at. Rows are compared with it by
  // identity, which works because it is taken from the same array that the list draws.
  const firstMissed = shown.find(isMissedCall);
  // Everything that a row shows besides its own entry has to be among the dependencies, or rows
  // would go on showing an old contact, reveal or busy state.
  const callRow = useCallback(
    ({ item, index }: { item: CallLogEntry; index: number }) => (
      <TutorialTarget id="history" enabled={index === 0} style={styles.row}>
        <CallRow
          call={item}
          contact={people.get(item.peer)}
          isRevealed={revealed === callKey(item)}
          isDisabled={isBusy}
          isMissedExample={item === firstMissed}
          onOpen={open}
          onCall={call}
          onFavorite={changeFavorite}
          onReveal={reveal}
          onDelete={deleteCall}
        />
      </TutorialTarget>
    ),
    [people, revealed, isBusy, firstMissed, open, call, changeFavorite, reveal, deleteCall],
  );
  // The search field and the toolbar depend on whether the log has calls, not on whether some are
  // shown. Otherwise a search that finds nothing would remove the very field needed to undo it.
  const header = (
    <View style={styles.head}>
      {notices}
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Звонки')}
      </SectionText>
      {calls.length > 0 && (
        <>
          <SearchField
            label={t('Поиск звонков')}
            placeholder={t('Поиск звонков')}
            query={query}
            onChange={next => onFilter({ ...filter, query: next })}
          />
          <CallHistoryToolbar
            missedOnly={missedOnly}
            onFilter={next => onFilter({ ...filter, missedOnly: next })}
            onClear={askToClear}
            busy={isBusy}
            hasRows={shown.length > 0}
          />
        </>
      )}
      {shown.length === 0 && (
        <SectionText style={g.body}>
          {t(calls.length > 0 ? whyNone(filter) : 'Здесь будут ваши разговоры и пропущенные звонки.')}
        </SectionText>
      )}
    </View>
  );
  return (
    <View style={styles.body}>
      <RowList
        data={shown}
        keyExtractor={callKey}
        renderItem={callRow}
        drawDistance={DRAWN_AHEAD}
        estimatedItemSize={uiSize(75)}
        // Else it would open below its head, which is measured after the rows.
        maintainVisibleContentPosition={false}
        {...place}
        ListHeaderComponent={header}
        {...passingTaps}
        tabIndex={-1}
        style={styles.body}
      />
      {clearing && (
        <CallHistoryClearConfirmation
          count={clearing.calls.length}
          // A hub that was closed meanwhile deletes nothing.
          onConfirm={() => clearing.hub.callLog.deleteCallLogs(clearing.calls)}
          onClose={() => setClearing(undefined)}
        />
      )}
    </View>
  );
}

/**
 * Built from three values of the entry, never from its index, so a revealed row stays the same one
 * when a newer call is put above it.
 */
function callKey({ peer, id, time }: CallLogEntry): string {
  return `${peer}:${id}:${time}`;
}

/**
 * Used only when the log has calls but the filter leaves none. A query of mere spaces counts as no
 * query; with any other one the text speaks of the search, even if only missed calls are chosen.
 */
function whyNone({ query }: CallFilter): string {
  return query.trim() === '' ? 'Пропущенных звонков нет.' : 'Звонков не найдено.';
}

const styles = StyleSheet.create({
  body: { flex: 1 },
  head: { gap: uiSize(12), paddingHorizontal: uiSize(18), paddingVertical: uiSize(12) },
  row: { marginHorizontal: uiSize(18), marginBottom: uiSize(3) },
});
