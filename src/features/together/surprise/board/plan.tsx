/*
 * Works out when and where an event is and draws both as a line of small items with glyphs.
 * `planOf` separates the time from the place, since the note may already end with the room's name.
 * `PlanLine` leaves out what is empty and can turn the place into a button that unfolds the
 * members.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { RolesLabel } from '../look/cards';
import { type GlyphKind, RolesGlyph } from '../look/glyph';
import { useRolesSkin } from '../look/skin';
import { surpriseNoteForDisplay } from '../note.words';
import type { Experiment } from '../use-experiment';

/** When and where an event is, as far as somebody has written that. */
export function planOf({ thread, room }: Experiment): { when: string; where: string } {
  // A blank room counts as no place, which also keeps the ending below from being cut off for
  // nothing.
  const where = room.trim();
  const when = surpriseNoteForDisplay(thread?.root.packet.note ?? '');
  const ending = ` · ${where}`;
  // Cuts the place off the note so that it isn't shown twice: "Sat 18:00 · Park" in the room
  // "Park" gives "Sat 18:00". The dot is part of the match, so a note that is just "Park" stays
  // whole.
  return { where, when: where && when.endsWith(ending) ? when.slice(0, -ending.length) : when };
}

/** In the theatre it stands on the dark page. */
const LIGHT = '#f8ecdf';

type PlanLineProps = {
  event: Experiment;
  /** A press on the place shows who is there. */
  members?: { isShown: boolean; toggle: () => void };
};

export function PlanLine({ event, members }: PlanLineProps) {
  const { id, px } = useRolesSkin();
  const { when, where } = planOf(event);
  // With `members` there must be something to press even in a room without a name, hence the
  // general word. Without both, the item is left out.
  const place = where || (members && t('Участники'));
  // In the print look the items stand side by side and wrap; in the others they keep the default
  // column.
  return (
    <View style={[id === 'print' && styles.wrapping, { columnGap: px(16), rowGap: px(4) }]}>
      {when !== '' && <Item glyph="calendar">{when}</Item>}
      {place &&
        (members ? (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={t('Участники')}
            aria-expanded={members.isShown}
            onPress={members.toggle}
            style={styles.button}
          >
            <Item glyph="group">{place}</Item>
          </Pressable>
        ) : (
          <Item glyph="group">{place}</Item>
        ))}
    </View>
  );
}

function Item({ glyph, children }: { glyph: GlyphKind; children: ReactNode }) {
  const { id, px } = useRolesSkin();
  return (
    <View style={[styles.item, { gap: px(7) }]}>
      <RolesGlyph kind={glyph} color={id === 'theatre' ? LIGHT : undefined} />
      <RolesLabel small style={[styles.text, id === 'theatre' && styles.light]}>
        {children}
      </RolesLabel>
    </View>
  );
}

const styles = StyleSheet.create({
  wrapping: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center' },
  button: { minHeight: 44, maxWidth: '100%', justifyContent: 'center' },
  // Else a long one would leave the page: beside each other they get what they need.
  item: { flexDirection: 'row', alignItems: 'center', maxWidth: '100%' },
  text: { flexShrink: 1 },
  light: { color: LIGHT },
});
