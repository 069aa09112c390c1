/*
 * Draws one entry of the call log inside a row that can be swiped, with ways to open the chat,
 * call back, mark as favourite and delete. The entry supplies name, direction, outcome and time,
 * the contact only the photo and what the actions need. Without a contact the row therefore still
 * shows the call and can delete it, but opens and calls nobody. Whether the row is revealed is
 * decided by the parent, which hears of swipes through onReveal.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { type CallLogEntry, isMissedCall } from '@/calls/state/call-log-entry';
import { dateAndTime } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { canCall } from '@/screens/calls/place-call';
import { SwipeContactRow } from '@/screens/people/rows/swipe-contact-row';
import { useHub } from '@/screens/shell/messenger-context';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { Icon } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { memo } from '@/ui/theme/look';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { callHistorySummary } from './call-summary';

type CallRowProps = {
  call: CallLogEntry;
  /** Missing once the two are no contacts any more. */
  contact: Contact | undefined;
  /** The button behind the row is shown. */
  isRevealed: boolean;
  /**
   * Set for all rows while the list carries out a deletion.
   */
  isDisabled: boolean;
  /** A hint points at it, for all missed calls. */
  isMissedExample: boolean;
  /**
   * The handlers are given the contact or the call, so the list can pass the same functions to
   * every row.
   */
  onOpen: (contact: Contact) => void;
  onCall: (contact: Contact, isVideo: boolean) => void;
  onFavorite: (contact: Contact) => void;
  onReveal: (call: CallLogEntry, isOpen: boolean) => void;
  onDelete: (call: CallLogEntry) => void;
};

/** A call of the list: who, how it ended, and when. */
export const CallRow = memo(function CallRow(props: CallRowProps) {
  const { call, contact, isRevealed, isDisabled, onOpen, onCall, onFavorite, onReveal, onDelete } = props;
  // Asked for the peer of the entry, since the contact may be missing. The row follows the hub, so
  // the button changes when the answer does.
  const isReachable = useHub(hub => canCall(hub, call.peer));
  const { name, incoming, video } = call;
  const { label, minutes } = callHistorySummary(call.reason, call.duration);
  // Minutes are missing for a call without a talk, and the length then stays undefined. They are
  // rounded up from a positive duration, so they are never 0. The no-break space keeps number and
  // unit on one line.
  const length = minutes && `${minutes}${t(' мин.').replace(' ', '\u00a0')}`;
  // A finished talk of 61 seconds reads «Звонок завершён · 2 мин.», one of 0 seconds has the label
  // alone.
  const outcome = length ? `${t(label)} · ${length}` : t(label);
  const time = dateAndTime(call.time);
  const isMissed = isMissedCall(call);
  const missedExample = useTutorialTarget('missed', props.isMissedExample);
  // Calling back needs a contact, a peer that can be called and a list that isn't busy; failing
  // one of them, the button fades and is disabled.
  const isCallable = !!contact && isReachable && !isDisabled;
  // Checks for itself, because the avatar calls it too and isn't told that the row is disabled.
  const open = () => {
    if (contact && !isDisabled) onOpen(contact);
  };
  // Missing contacts pass undefined as onFavorite, while onDelete is passed regardless. The avatar
  // gets no peer for the support contact.
  return (
    <SwipeContactRow
      name={name}
      deleteLabel={t('Удалить звонок: ') + name}
      railWidth={uiSize(96)}
      open={isRevealed}
      disabled={isDisabled}
      backgroundColor={colors.contactList}
      onFavorite={contact && (() => onFavorite(contact))}
      onReveal={isOpen => onReveal(call, isOpen)}
      onDelete={() => onDelete(call)}
    >
      <View style={looks.row}>
        <Avatar
          name={name}
          photo={contact?.photo}
          size={uiSize(48)}
          peer={contact?.service === 'support' ? undefined : contact?.publicKey}
          label={t('Открыть диалог: ') + name}
          onPress={open}
        />
        <Pressable
          ref={missedExample}
          accessibilityRole="button"
          accessibilityLabel={`${t('Открыть диалог: ')}${name}. ${outcome}. ${time}`}
          disabled={!contact || isDisabled}
          onPress={open}
          style={styles.words}
        >
          <SectionText numberOfLines={1} style={looks.name}>
            {name}
          </SectionText>
          <SectionText style={[looks.detail, isMissed && { color: colors.red }]}>{outcome}</SectionText>
          <SectionText style={looks.detail}>{time}</SectionText>
        </Pressable>
        <IconButton
          icon={video ? 'video' : 'phone'}
          size={22}
          color={colors.blue}
          label={t(video ? 'Повторить видеозвонок: ' : 'Позвонить из журнала: ') + name}
          disabled={!isCallable}
          onPress={() => contact && onCall(contact, video)}
          style={[looks.call, !isCallable && styles.faded]}
        />
        <Icon name={incoming ? 'arrowDown' : 'arrowUp'} size={18} color={isMissed ? colors.red : colors.blue} />
      </View>
    </SwipeContactRow>
  );
});

/**
 * Styles with colours of the theme are kept here, those without any in the plain sheet below.
 */
const looks = themedStyles(() => ({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: uiSize(74),
    paddingHorizontal: uiSize(10),
    borderBottomWidth: 1,
    borderColor: colors.line,
  },
  name: { fontSize: uiSize(16), lineHeight: uiSize(21), fontWeight: '600', color: colors.ink },
  detail: { fontSize: uiSize(13), lineHeight: uiSize(18), color: colors.muted },
  call: {
    marginRight: uiSize(8),
    borderWidth: 1,
    borderRadius: 22,
    borderColor: colors.contactCallBorder,
    backgroundColor: colors.contactCall,
  },
}));

const styles = StyleSheet.create({
  words: { flex: 1, justifyContent: 'center', paddingVertical: uiSize(8), paddingHorizontal: uiSize(12) },
  faded: { opacity: 0.4 },
});
