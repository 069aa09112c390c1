/*
 * Shows the time and place of an event side by side or below each other, each with its own glyph.
 * The time is the event's note in readable form, and the place is its room. When the note already
 * ends with the room, that ending is cut off, so that the place isn't said twice. A part that is
 * empty leaves no line.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { RolesLabel } from '../look/cards';
import { type GlyphKind, RolesGlyph } from '../look/glyph';
import { useRolesLook } from '../look/roles-look';
import { surpriseNoteForDisplay } from '../note.words';
import type { Experiment } from '../use-experiment';

/** When and where an event is, as far as somebody has written that. */
export function planOf({ thread, room }: Experiment): { when: string; where: string } {
  const where = room.trim();
  const when = surpriseNoteForDisplay(thread?.root.packet.note ?? '');
  const ending = ` · ${where}`;
  // With the room "Кухня" and the note "18:00 · Кухня", the last 8 characters go and "18:00" is
  // left. An empty room must skip this, or a note that happens to end in " · " would be cut.
  return { where, when: where && when.endsWith(ending) ? when.slice(0, -ending.length) : when };
}

type PlanLineProps = {
  event: Experiment;
  /** A press on the place shows who is there. */
  members?: { isShown: boolean; toggle: () => void };
};

export function PlanLine({ event, members }: PlanLineProps) {
  const { plan, px } = useRolesLook();
  const { when, where } = planOf(event);
  // Without a room the button needs some text, so it says "Участники". With neither room nor
  // members this is undefined, and no place is drawn.
  const place = where || (members && t('Участники'));
  return (
    <View style={[plan === 'row' && styles.wrapping, { columnGap: px(16), rowGap: px(4) }]}>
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
  const { pageInk, px } = useRolesLook();
  return (
    <View style={[styles.item, { gap: px(7) }]}>
      <RolesGlyph kind={glyph} color={pageInk} />
      <RolesLabel small style={[styles.text, pageInk && { color: pageInk }]}>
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
});
