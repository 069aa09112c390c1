/*
 * Draws one contact as a favourite's card or as a row of the list: `sizes` picks the form, and
 * `place` turns on arranging. The content, voice button, removal button and move handle are built
 * once and then laid out in one of the two shapes. No state is kept here. Blocking is read from
 * the hub, and taps, removals and steps go out through `actions`, with the section's name saying
 * which order is meant.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { ContactRing } from '@/screens/people/pictures/contact-ring';
import { useHub } from '@/screens/shell/messenger-context';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ContactStatus } from './contact-status';
import { ContactVoiceButton } from './contact-voice-button';
import { FavoriteCard } from './favorite-grid';
import type { GridSizes } from './grid-sizes';
import { MoveHandle } from './move-handle';
import { PresenceDot } from './presence';
import { RemoveButton } from './remove-button';
import { UnreadBadges } from './unread-badge';
import type { BoardActions } from './use-board';

/**
 * The picture's size in a row, which has no `sizes.avatar` to take it from. It is worked out once,
 * when the module loads.
 */
const ROW_AVATAR = uiSize(54);

export type ContactFaceProps = {
  contact: Contact;
  /** Of a favourite's card. A row of the list has none. */
  sizes?: GridSizes | undefined;
  /** While the section is being arranged: the contact's place in it, from 1 to `count`. */
  place?: number | undefined;
  /**
   * Read only together with `place`, by the move handle; left out, it counts as 0.
   */
  count?: number | undefined;
  /** Not while searching. */
  canMove: boolean;
  /** A hint points at it, for all contacts. */
  isExample: boolean;
  /**
   * Switches off the removal button here; the move handle and the taps do not look at it.
   */
  isSaving: boolean;
  actions: BoardActions;
};

/** A contact as the board shows it: a card with the picture on top, or a row that begins with it. */
export function ContactFace({
  contact,
  sizes,
  place,
  count = 0,
  canMove,
  isExample,
  isSaving,
  actions,
}: ContactFaceProps) {
  const { publicKey, name } = contact;
  // Without a hub nobody counts as blocked. A blocked contact gets a plain picture, and its row is
  // dimmed.
  const isBlocked = useHub(hub => !!hub?.blocked.has(publicKey));
  const isCard = sizes !== undefined;
  const section = isCard ? 'favorites' : 'contacts';
  // Compared with undefined rather than tested for truth, so that any number means arranging.
  const isArranged = place !== undefined;
  const example = useTutorialTarget('contact', isExample);
  const tap = () => actions.tap(contact);
  // Means two things: a card only leaves the favourites, while a row deletes the contact. The
  // removal button and the accessibility action share it, so both do the same.
  const remove = () => actions.remove(contact, isCard ? 'favorite' : 'contact');

  // Absent while arranging and for contacts with a `service`. On a card the footer around it
  // stays, empty; in a row nothing takes its place.
  const voiceButton = !isArranged && !contact.service && (
    <ContactVoiceButton contact={contact} isCard={isCard} hasText={!!sizes?.hasCallText} />
  );
  // It stays as it is while the section is arranged: a finger that holds it must not lose what it touches.
  const content = (
    <Pressable
      ref={example}
      accessible={false}
      importantForAccessibility="no"
      tabIndex={-1}
      onPress={tap}
      style={[isCard ? styles.cardContent : styles.rowContent, isArranged && styles.untouchable]}
    >
      <Picture contact={contact} size={sizes?.avatar ?? ROW_AVATAR} isPlain={isBlocked} onPress={tap} />
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Открыть диалог: ') + name}
        {...hintProps(t('Удерживайте, чтобы изменить порядок или удалить'))}
        accessibilityActions={[
          ...(canMove ? [{ name: 'edit', label: t('Изменить порядок') }] : []),
          { name: 'delete', label: t(isCard ? 'Убрать из избранного' : 'Удалить контакт') },
        ]}
        onAccessibilityAction={({ nativeEvent }) =>
          nativeEvent.actionName === 'edit' ? actions.arrange(section) : remove()
        }
        onPress={tap}
        style={!isCard && styles.rowWords}
      >
        <SectionText numberOfLines={isCard ? 2 : 1} style={[looks.name, isCard && styles.cardName]}>
          {name}
        </SectionText>
        <ContactStatus contact={contact} isCentred={isCard} />
      </Pressable>
      <UnreadBadges peer={publicKey} compact={isCard} isHidden={isArranged && !isCard} />
      {!isCard && voiceButton}
    </Pressable>
  );
  // False outside arranging, which React draws as nothing but still counts as a child of the row.
  const removal = isArranged && (
    <RemoveButton
      label={t(isCard ? 'Убрать из избранного: ' : 'Удалить контакт: ') + name}
      disabled={isSaving}
      onPress={remove}
      style={isCard && styles.cardRemoval}
    />
  );
  // `isArranged` is a constant test of `place`, so TypeScript knows here that `place` is a number.
  // The second of five contacts gives `place` 2 and `count` 5; a step reports only its `delta`,
  // and the section and key are added for `actions.step`.
  const handle = isArranged && (
    <MoveHandle
      id={publicKey}
      name={name}
      place={place}
      count={count}
      onStep={delta => actions.step(section, publicKey, delta)}
      style={isCard && styles.cardHandle}
    />
  );
  // On a card the two arranging controls lie over the top corners and take no room from the
  // content. In a row they stand beside it, and the content shrinks between them. The order of the
  // row's children matters: `content` is the second one with or without `removal`, so React keeps
  // it mounted when arranging begins under a finger.
  return isCard ? (
    <FavoriteCard
      style={[styles.card, { padding: sizes.cardInset, minHeight: sizes.cardHeight }]}
      content={content}
      // Its room stays, or everything below would jump at a hold.
      footer={<View style={styles.cardFooter}>{voiceButton}</View>}
    >
      {removal}
      {handle}
    </FavoriteCard>
  ) : (
    <View style={[styles.row, isBlocked && styles.blocked]}>
      {removal}
      {content}
      {handle}
    </View>
  );
}

type PictureProps = { contact: Contact; size: number; isPlain: boolean; onPress: () => void };

function Picture({ contact, size, isPlain, onPress }: PictureProps) {
  const { publicKey, name, photo, service } = contact;
  // A blocked contact and the 'support' service get no `peer` on the avatar and no ring. Tapping
  // the picture still goes to `onPress`, and the presence dot is drawn for them too.
  const isTouchable = !isPlain && service !== 'support';
  return (
    <View style={styles.picture}>
      <Avatar
        name={name}
        photo={photo}
        size={size}
        peer={isTouchable ? publicKey : undefined}
        label={t('Открыть диалог: ') + name}
        onPress={onPress}
        doubleTapPreview
      />
      {isTouchable && <ContactRing peer={publicKey} size={size} />}
      <PresenceDot contact={contact} size={size} />
    </View>
  );
}

/**
 * A function, unlike `styles` below, because it reads a colour of the theme. On a card `cardName`
 * comes later in the style list and wins: the size goes from 17 to 15, the line height from 22 to
 * 21.
 */
const looks = themedStyles(() => ({
  name: { fontSize: uiSize(17), lineHeight: uiSize(22), fontWeight: '600', color: colors.ink },
}));

/**
 * `cardFooter` is at least `uiSize(38)` high, the same as the voice button's strip, so a card
 * keeps its height when the strip goes away.
 */
const styles = StyleSheet.create({
  untouchable: { pointerEvents: 'none' },
  blocked: { opacity: 0.45 },
  picture: { alignSelf: 'center' },
  row: { flexDirection: 'row', alignItems: 'center', minHeight: uiSize(74), paddingHorizontal: uiSize(10) },
  rowContent: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(12), paddingVertical: uiSize(9) },
  rowWords: { flex: 1, justifyContent: 'center', minHeight: uiSize(48) },
  card: { flexGrow: 1, borderRadius: uiSize(18) },
  cardContent: { alignItems: 'stretch', gap: uiSize(4) },
  cardFooter: { minHeight: uiSize(38), marginTop: uiSize(6) },
  cardName: { textAlign: 'center', fontSize: uiSize(15), lineHeight: uiSize(21) },
  cardRemoval: { position: 'absolute', top: 0, left: 0 },
  cardHandle: { position: 'absolute', top: 0, right: 0 },
});
