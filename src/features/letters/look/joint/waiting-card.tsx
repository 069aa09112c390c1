import type { ReactNode } from 'react';
import { Pressable, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { SectionText } from '@/ui/kit/text/section-text';
import { type JointStyle, jointDesigns } from '../joint-designs';
import { Plate } from '../plate';
import { coverSize, titleScale } from '../title-size';

type Look = {
  /** Of the picture, at least. */
  height: number;
  corner: number;
  ground: string;
  /** Below the picture: on the ground nobody could read the title before that is there. */
  under?: string;
  shadow: string;
  /** Where the title stands on the picture. */
  place: ViewStyle;
  /** What the longest word of the title has, and the size of a short one. */
  room: number;
  size: number;
  title: TextStyle;
  /** Who wrote the letter or gets it, and how it stands. */
  people: TextStyle;
  status: TextStyle;
  /** Both stand below the picture. */
  hasFooter?: boolean;
};

const { j1, j2, j3, j4 } = jointDesigns;

/** `w` is the width of the card, `s` how much the system enlarges texts. */
const looks: Readonly<Record<JointStyle, (w: number, s: number) => Look>> = {
  j1: w => ({
    height: 0.92 * w,
    corner: 15,
    ground: j1.paper,
    under: j1.chrome,
    shadow: '#55331a42',
    place: { justifyContent: 'flex-end', paddingHorizontal: 20, paddingBottom: 16 },
    room: w - 40,
    size: 25,
    title: { color: '#fff5ed' },
    people: { color: '#fff3e5' },
    status: { color: '#ffdc94' },
  }),
  j2: (w, s) => ({
    height: Math.max(145, 112 * s),
    corner: 12,
    ground: j2.paper,
    shadow: '#55331a42',
    place: { justifyContent: 'center', paddingLeft: 20, paddingRight: 50 },
    room: w - 70,
    size: 25,
    title: { color: j2.ink },
    people: { color: j2.muted },
    status: { color: j2.accent, fontSize: 14 },
  }),
  j3: w => ({
    height: 0.91 * w,
    corner: 4,
    ground: j3.chrome,
    under: j3.paper,
    shadow: '#00000042',
    place: { justifyContent: 'center', paddingHorizontal: 0.15 * w },
    room: 0.7 * w,
    size: 28,
    title: { color: j3.ink, textAlign: 'center', fontStyle: 'italic', fontWeight: '400' },
    people: { color: j3.light, fontSize: 13 },
    status: { color: j3.light, fontSize: 12 },
    hasFooter: true,
  }),
  j4: w => ({
    height: 0.47 * w,
    corner: 4,
    ground: '#25151e',
    shadow: '#00000042',
    // Beside the button in the corner, and above the part that is torn off.
    place: { justifyContent: 'center', paddingHorizontal: 50, paddingBottom: 14 + 0.26 * 0.47 * w },
    room: w - 56,
    size: 24,
    title: { color: '#301b20', textAlign: 'center' },
    people: { color: j4.light, fontSize: 13 },
    status: { color: j4.light, fontSize: 12 },
    hasFooter: true,
  }),
};

type JointWaitingCardProps = {
  styleId: JointStyle;
  letter: SocialLetter;
  width: number;
  /** What the other one is called. */
  peer: string;
  /** Translated. */
  status: string;
  /** How much the system enlarges texts. */
  scale: number;
  onOpen: () => void;
  onLongPress: () => void;
  /** The button with all that can be done with the letter. */
  actions: ReactNode;
  disabled?: boolean;
};

/** A letter that waits until both are there. */
export function JointWaitingCard(props: JointWaitingCardProps) {
  const { styleId, letter, width, status, scale, disabled = false } = props;
  const { id, title, from } = letter;
  const people = t(from === 'peer' ? 'Отправитель: {0}' : 'Получатель: {0}', [props.peer]);
  const { display, cover } = jointDesigns[styleId];
  const look = looks[styleId](width, scale);
  const fontSize = coverSize(title, look.room, look.size * titleScale(title) * Math.min(scale, 1.3));
  const lines = (
    <View style={look.hasFooter ? styles.footer : styles.below}>
      <SectionText numberOfLines={1} style={[styles.people, look.people]}>
        {people}
      </SectionText>
      <SectionText numberOfLines={styleId === 'j2' ? 2 : 1} style={[styles.status, look.status]}>
        {status}
      </SectionText>
    </View>
  );
  const box = { borderRadius: look.corner, backgroundColor: look.ground, boxShadow: `0px 3px 5px ${look.shadow}` };
  return (
    <View testID={`together-card-${id}`} style={[box, styleId === 'j4' && styles.ticket]}>
      <Pressable
        testID={`social-letter-${id}`}
        accessibilityRole="button"
        accessibilityLabel={[title, people, status].join(', ')}
        disabled={disabled}
        onPress={props.onOpen}
        onLongPress={props.onLongPress}
        style={[styles.face, { borderRadius: look.corner }]}
      >
        <View style={[styles.picture, { minHeight: look.height, backgroundColor: look.under }, look.place]}>
          {styleId !== 'j2' && <Plate source={cover} />}
          <SectionText
            matchIos
            style={[
              { fontSize, lineHeight: Math.ceil(fontSize * 1.2), fontWeight: '700' },
              display && { fontFamily: display },
              look.title,
            ]}
          >
            {title}
          </SectionText>
          {!look.hasFooter && lines}
        </View>
        {look.hasFooter && lines}
      </Pressable>
      {!disabled && (
        <View style={[styles.actions, { backgroundColor: styleId === 'j4' ? '#37222ee8' : '#fff2e4de' }]}>
          {props.actions}
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  ticket: { marginHorizontal: 8 },
  face: { overflow: 'hidden' },
  picture: { paddingVertical: 14 },
  people: { fontSize: 15, lineHeight: 21 },
  status: { fontSize: 13, lineHeight: 18 },
  below: { marginTop: 3 },
  footer: { paddingHorizontal: 14, paddingVertical: 8 },
  actions: { position: 'absolute', top: 5, right: 5, borderRadius: 22 },
});
