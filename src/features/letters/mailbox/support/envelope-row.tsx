/*
 * Draws one support letter, either as a row with its art and status or, for the shelf, as a large
 * cover. Both faces sit in the same pressable frame, with a column beside it for the stamp and
 * either the actions or, while letters are being chosen, a tick box. The row decides nothing about
 * a press: it passes the letter to `actions`, and the list opens or chooses it. `look` and
 * `actions` are shared by the rows, so what differs between them comes in as plain props.
 */
import { useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { mailboxStatus } from '@/model/letters/mailbox-list';
import { mailboxOpened, type SocialLetter } from '@/model/letters/social-letter';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { EnvelopeActions } from '../../actions/envelope-actions';
import { useEnvelopeSeen } from '../../actions/seen-tracking';
import { PAGE_MARGIN } from '../../look/mailbox-sizes';
import { StillPicture } from '../../look/still-picture';
import { SupportCoverScene } from '../../look/support/cover-scene';
import type { RowLook } from './row-look';

/**
 * Each handler that concerns a letter is given it as an argument. That lets one object serve the
 * whole list, where handlers bound to a letter would differ from row to row.
 */
export type RowActions = {
  onPress: (letter: SocialLetter) => void;
  onLongPress: (letter: SocialLetter) => void;
  onFavorite: (letter: SocialLetter) => Promise<void>;
  onDraftSaved: () => void;
};

type EnvelopeRowProps = {
  letter: SocialLetter;
  /** The other one. */
  name: string;
  /**
   * Brings the pictures, the colours and `unit`, by which the stamp and the shelf's name are
   * sized.
   */
  look: RowLook;
  /** The same for all rows, as `look` is. */
  actions: RowActions;
  /** Whether it was chosen, while letters are. */
  isChosen: boolean | undefined;
  /**
   * Dims the whole row, and stops presses on its face and its tick box.
   */
  isDisabled: boolean;
  /**
   * Concerns only the visible line of a row. The accessibility label names the status either way,
   * and the shelf never draws it.
   */
  hasStatus: boolean;
  /**
   * Applied after `look.row`, so `look.last` can override it. The shelf uses neither style.
   */
  isLast: boolean;
  /** Drawn large. */
  isShelf: boolean;
};

/** A letter in the list. */
export const EnvelopeRow = memo(function EnvelopeRow(props: EnvelopeRowProps) {
  const { letter, name, look, actions, isChosen, isDisabled, isShelf } = props;
  const { stamp } = look.pictures;
  const view = useRef<View>(null);
  useEnvelopeSeen(view, letter, true);
  const status = t(mailboxStatus(letter));
  // Undefined and false differ here: undefined shows the actions, false an empty tick box. Testing
  // `isChosen` for truth would take the box away from letters not chosen yet.
  const isChoosing = isChosen !== undefined;
  // Shared by the face and the tick box, so both do the same. The box is hidden from accessibility
  // and from the tab order because the face already acts as the checkbox; otherwise one choice
  // would be met twice.
  const press = () => actions.onPress(letter);
  return (
    <View
      ref={view}
      testID={`support-card-${letter.id}`}
      style={[!isShelf && [styles.row, look.row, props.isLast && look.last], isDisabled && styles.disabled]}
    >
      <Pressable
        testID={`social-letter-${letter.id}`}
        accessibilityLabel={[letter.title, name, status].join(', ')}
        {...(isChoosing ? choiceProps('checkbox', isChosen) : { accessibilityRole: 'button' })}
        disabled={isDisabled}
        onPress={press}
        onLongPress={() => actions.onLongPress(letter)}
        style={styles.face}
      >
        {isShelf ? <ShelfFace letter={letter} name={name} look={look} /> : <RowFace {...props} status={status} />}
      </Pressable>
      <View style={[styles.side, isShelf && styles.corner]}>
        {stamp && <StillPicture source={stamp} width={34 * look.unit} height={31 * look.unit} />}
        {isChoosing ? (
          <Pressable aria-hidden disabled={isDisabled} onPress={press} tabIndex={-1} style={styles.box}>
            <SectionText matchIos style={{ color: look.palette.ink, fontSize: 23, lineHeight: 28 }}>
              {isChosen ? '☑' : '☐'}
            </SectionText>
          </Pressable>
        ) : (
          <EnvelopeActions
            letter={letter}
            onFavorite={() => actions.onFavorite(letter)}
            onDraftSaved={actions.onDraftSaved}
          />
        )}
      </View>
    </View>
  );
});

/**
 * The ordinary face. A sent letter names its recipient with a prefix, a received one shows just
 * the sender's name.
 */
function RowFace({ letter, name, look, hasStatus, status }: EnvelopeRowProps & { status: string }) {
  // Only a sent letter that was opened and not declined gets the double tick. Its status is first
  // stripped of its own marks, so '• Opened ✓' would become 'Opened' followed by ' ✓✓' in the
  // `seen` style, not three ticks in a row.
  const isSeen = letter.from === 'me' && letter.recipientOpenedAt !== undefined && letter.declinedAt === undefined;
  return (
    <>
      <StillPicture
        {...look.picture}
        testID={`support-row-art-${look.id}`}
        source={mailboxOpened(letter) ? look.pictures.opened : look.pictures.closed}
      />
      <View style={styles.words}>
        <SectionText matchIos style={look.title}>
          {letter.title}
        </SectionText>
        <SectionText matchIos numberOfLines={1} style={look.person}>
          {letter.from === 'me' ? t('Получатель: {0}', [name]) : name}
        </SectionText>
        {hasStatus && (
          <SectionText matchIos numberOfLines={1} style={look.status}>
            {isSeen ? status.replace(/[✓•]/g, '').trim() : status}
            {isSeen && (
              <SectionText matchIos style={look.seen}>
                {' ✓✓'}
              </SectionText>
            )}
          </SectionText>
        )}
      </View>
    </>
  );
}

/**
 * The large face: the title goes to the cover scene, and the name lies over it on a tag. The tag's
 * place is in percent, so it keeps its spot on the cover at any size. A long name is made smaller
 * to stay on one line.
 */
function ShelfFace({ letter, name, look }: Pick<EnvelopeRowProps, 'letter' | 'name' | 'look'>) {
  const { ink } = look.palette;
  return (
    <View style={styles.whole}>
      <SupportCoverScene id={look.id} title={letter.title} variant="shelf">
        <View style={styles.tag}>
          <SectionText
            matchIos
            numberOfLines={1}
            adjustsFontSizeToFit
            style={{ color: ink, fontSize: 14 * look.unit, fontWeight: '600' }}
          >
            {name}
          </SectionText>
        </View>
      </SupportCoverScene>
    </View>
  );
}

/**
 * `side` and `box` are both 44 wide, so a row's text doesn't shift when the tick box takes the
 * place of the actions. `minWidth: 0` lets long words shrink instead of pushing that column out.
 */
const styles = StyleSheet.create({
  // The list cuts off what leaves a row, and the scene reaches from edge to edge.
  row: { marginHorizontal: PAGE_MARGIN },
  disabled: { opacity: 0.45 },
  face: { flex: 1, minWidth: 0, flexDirection: 'row', alignItems: 'center', gap: 12 },
  whole: { flex: 1 },
  words: { flex: 1, minWidth: 0 },
  side: { width: 44, alignItems: 'center' },
  corner: { position: 'absolute', top: 10, right: 10 },
  box: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  tag: {
    position: 'absolute',
    top: '15%',
    left: '55%',
    width: '28%',
    height: '9%',
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: 8,
    borderRadius: 18,
    backgroundColor: '#f6e8d4',
  },
});
