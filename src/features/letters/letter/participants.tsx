/*
 * Draws a card for each of the two people of a shared letter, with a portrait, a name, a place and
 * a badge of readiness. Participants reconciles what the room reports with what is known of
 * readiness, and Person turns the result into colours, labels and sizes. Person takes a missing
 * peer to mean the user's own card.
 */
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import type { JointRoomStatus } from '@/net/api/records/presence-and-privacy';
import { CallAvatar } from '@/ui/kit/people/call-avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../look/appearance';
import { PAGE_MARGIN, usePageWidth } from '../look/mailbox-sizes';
import { nameSize } from '../look/title-size';

/**
 * The keys are the places Person accepts, and the labels go through t when drawn. A place that is
 * undefined has no entry here: its whole line is left out.
 */
const places = {
  away: { label: 'Не в Ruvi', colour: '#c63b44' },
  inApp: { label: 'В Ruvi, но не вошёл в конверт', colour: '#db9d19' },
  here: { label: 'Здесь', colour: '#168156' },
} as const;

type ParticipantsProps = {
  peer: string;
  /** What the other one is called. */
  name: string;
  room: JointRoomStatus;
  isOwnReady: boolean;
  isPeerReady: boolean;
};

/** The two who open a letter: where they are, and whether they are ready. */
export function Participants({ peer, name, room, isOwnReady, isPeerReady }: ParticipantsProps) {
  // Whoever has no connection doesn't know where the other one is.
  const { self, peer: known }: Partial<JointRoomStatus> = room.self === 'away' ? {} : room;
  // The room tells of whoever has come some seconds later.
  const other = known && isPeerReady ? 'here' : known;
  // A peer who is ready but still reported as 'inApp' is shown as 'here'. When the own place is
  // 'away', only the own line remains, even if the peer is ready.
  return (
    <View testID="together-readiness" style={styles.both}>
      <Person name={t('Вы')} place={self} isReady={isOwnReady} />
      <Person name={name} peer={peer} place={other} isReady={isPeerReady} />
    </View>
  );
}

type PersonProps = { name: string; peer?: string; place: keyof typeof places | undefined; isReady: boolean };

function Person({ name, peer, place, isReady }: PersonProps) {
  const { dark, paper, edge, ink, muted, corners, portraits } = useEnvelopeAppearance('together');
  // The own card has no peer, but the hook must still run, since hooks can't be called
  // conditionally.
  const contact = useContact(peer ?? '');
  const width = usePageWidth() - 2 * PAGE_MARGIN - 2 * PADDING;
  // Without portraits this is 34, the halo of the avatar below; the two have to change together.
  const portrait = portraits ? PORTRAIT : 34;
  // The room left for the name once the badge has its largest share. With a width of 320 and a
  // portrait of 48 that is 0.6 * 320 - 48 - 20 = 124, from which nameSize picks the font size.
  const fontSize = nameSize(name, (1 - BADGE_SHARE) * width - portrait - 2 * GAP, 16);
  const badge = badges[isReady ? 'ready' : 'awaited'][dark ? 'dark' : 'light'];
  return (
    <View style={[styles.card, { backgroundColor: paper, borderColor: edge, borderRadius: corners.card }]}>
      {portraits ? (
        <Image source={peer === undefined ? portraits.own : portraits.peer} fadeDuration={0} style={styles.portrait} />
      ) : (
        <CallAvatar name={name} photo={contact?.photo || contact?.profilePhoto} size={32} halo={34} />
      )}
      <View style={styles.words}>
        <SectionText matchIos numberOfLines={2} style={[styles.name, { color: ink, fontSize }]}>
          {name}
        </SectionText>
        {place && (
          <View testID={`together-${peer ? 'peer' : 'self'}-presence`} style={styles.place}>
            <View style={[styles.dot, { backgroundColor: places[place].colour }]} />
            <SectionText matchIos style={[styles.label, { color: muted }]}>
              {t(places[place].label)}
            </SectionText>
          </View>
        )}
      </View>
      <View accessibilityLiveRegion="polite" style={[styles.badge, { backgroundColor: badge.ground }]}>
        <SectionText matchIos style={[styles.label, { color: badge.ink }]}>
          {isReady ? `✓ ${t('Готовность подтверждена')}` : t('Ждём подтверждения')}
        </SectionText>
      </View>
    </View>
  );
}

const badges = {
  ready: { light: { ground: '#dcebc0', ink: '#2e492b' }, dark: { ground: '#3f5031', ink: '#dfefcf' } },
  awaited: { light: { ground: '#f3e2c8', ink: '#513623' }, dark: { ground: '#47313a', ink: '#ffeadb' } },
};

/**
 * Person reads these only when it is drawn, so they may stand below it. The styles read them as
 * the module loads, so they must stay above StyleSheet.create.
 */
const PADDING = 8;
const GAP = 10;
const PORTRAIT = 48;
/** Of a card, at most. */
const BADGE_SHARE = 0.4;

/**
 * The dot's top margin comes from the label's line height: (16 - 7) / 2 = 4.5. A change of either
 * size needs a new margin.
 */
const styles = StyleSheet.create({
  both: { gap: 8 },
  card: { flexDirection: 'row', alignItems: 'center', gap: GAP, minHeight: 62, padding: PADDING, borderWidth: 1 },
  portrait: { width: PORTRAIT, height: PORTRAIT, borderRadius: PORTRAIT / 2 },
  words: { flex: 1, gap: 2 },
  name: { lineHeight: 21, fontWeight: '600' },
  place: { flexDirection: 'row', gap: 6 },
  // In the middle of the first line.
  dot: { width: 7, height: 7, marginTop: 4.5, borderRadius: 4 },
  label: { flexShrink: 1, fontSize: 12, lineHeight: 16 },
  badge: { maxWidth: `${100 * BADGE_SHARE}%`, paddingHorizontal: 8, paddingVertical: 5, borderRadius: 10 },
});
