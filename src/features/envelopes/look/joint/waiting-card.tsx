/*
 * Draws the card of a joint letter in one of four styles. `looks` turns the card's width and the
 * system's text scale into measures and colours, and the card lays out title, people and status by
 * them. Whether a look has a `people` colour decides the layout: with it both lines stand on the
 * picture, without it in a strip below.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { SocialLetter } from '@/model/envelopes/social-letter';
import { SectionText } from '@/ui/kit/text/section-text';
import { type JointStyle, jointDesigns } from '../joint-designs';
import { Plate } from '../plate';
import { coverSize, titleScale } from '../title-size';

type Look = {
  /** Of the picture, at least. */
  height: number;
  corner: number;
  ground: string;
  /** Where the title stands on the picture. */
  place: ViewStyle;
  /** What the longest word of the title has, and the size of a short one. */
  room: number;
  size: number;
  /**
   * Applied after the common title style, so it can override that: `j3` sets weight 400 over the
   * usual 700.
   */
  title: TextStyle;
  /** Of who wrote it, and of how it stands: on the picture, unless there is a strip below for them. */
  people?: string;
  /**
   * Where this is missing, the design's `light` colour is used.
   */
  status?: string;
};

/** `w` is the width of the card, `s` how much the system enlarges texts. */
const looks: Readonly<Record<JointStyle, (w: number, s: number) => Look>> = {
  j1: w => ({
    height: 0.92 * w,
    corner: 15,
    ground: jointDesigns.j1.paper,
    place: { justifyContent: 'flex-end', paddingHorizontal: 20, paddingBottom: 16 },
    room: w - 40,
    size: 25,
    title: { color: '#fff5ed' },
    people: '#fff3e5',
    status: '#ffdc94',
  }),
  // The only look whose height follows the text scale: at 1 it is 145, at 1.5 it is 168. Its
  // `room` is the width less the paddings of 20 and 50.
  j2: (w, s) => ({
    height: Math.max(145, 112 * s),
    corner: 12,
    ground: jointDesigns.j2.paper,
    place: { justifyContent: 'center', paddingLeft: 20, paddingRight: 50 },
    room: w - 70,
    size: 25,
    title: { color: jointDesigns.j2.ink },
    people: jointDesigns.j2.muted,
    status: jointDesigns.j2.accent,
  }),
  // The side paddings of 0.15 each leave the 0.7 of the width that `room` states; change them
  // together.
  j3: w => ({
    height: 0.91 * w,
    corner: 4,
    ground: jointDesigns.j3.chrome,
    place: { justifyContent: 'center', paddingHorizontal: 0.15 * w },
    room: 0.7 * w,
    size: 28,
    title: { color: jointDesigns.j3.ink, textAlign: 'center', fontStyle: 'italic', fontWeight: '400' },
  }),
  // The bottom padding lifts the centred title. At a width of 300 the picture is 141 high and the
  // padding about 51.
  j4: w => ({
    height: 0.47 * w,
    corner: 4,
    ground: '#25151e',
    // Beside the button in the corner.
    place: { justifyContent: 'center', paddingHorizontal: 50, paddingBottom: 14 + 0.26 * 0.47 * w },
    room: w - 56,
    size: 24,
    title: { color: '#301b20', textAlign: 'center' },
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
  /**
   * Also hides the actions, not just the press on the card.
   */
  disabled?: boolean;
};

/** A letter that waits until both are there. */
export function JointWaitingCard(props: JointWaitingCardProps) {
  const { styleId, letter, width, status, scale, disabled = false } = props;
  useLanguage();
  const { id, title, from } = letter;
  const people = t(from === 'peer' ? 'Отправитель: {0}' : 'Получатель: {0}', [props.peer]);
  const { display, cover, light } = jointDesigns[styleId];
  const look = looks[styleId](width, scale);
  // The system's enlargement counts up to 1.3 here, so a base size of 25 asks for at most 32.5
  // before `titleScale`. `coverSize` gets that along with the room for the longest word.
  const fontSize = coverSize(title, look.room, look.size * titleScale(title) * Math.min(scale, 1.3));
  const isDark = styleId === 'j3' || styleId === 'j4';
  // Built once and placed in one of two spots below, on the picture or in the footer.
  const lines = (
    <>
      <SectionText
        numberOfLines={1}
        style={[styles.people, { color: look.people ?? light }, !look.people && styles.small]}
      >
        {people}
      </SectionText>
      <SectionText
        numberOfLines={styleId === 'j2' ? 2 : 1}
        style={[styles.status, { color: look.status ?? light }, styleId === 'j2' && { fontSize: 14 }]}
      >
        {status}
      </SectionText>
    </>
  );
  // The outer view carries the shadow and doesn't clip, while the pressable inside clips the
  // picture to the same corner; clipping on the outer view could cut the shadow off. The actions
  // are a sibling of the pressable, so a press on them isn't a press on the card. The "42" after
  // the shadow's colour is its alpha, about a quarter.
  return (
    <View
      testID={`together-card-${id}`}
      style={[
        {
          borderRadius: look.corner,
          backgroundColor: look.ground,
          boxShadow: `0px 3px 5px ${isDark ? '#000000' : '#55331a'}42`,
        },
        styleId === 'j4' && { marginHorizontal: 8 },
      ]}
    >
      <Pressable
        testID={`social-letter-${id}`}
        accessibilityRole="button"
        accessibilityLabel={[title, people, status].join(', ')}
        accessibilityState={{ disabled }}
        disabled={disabled}
        onPress={props.onOpen}
        onLongPress={props.onLongPress}
        style={[styles.face, { borderRadius: look.corner }]}
      >
        <View style={[styles.picture, { minHeight: look.height }, look.place]}>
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
          {look.people && <View style={styles.below}>{lines}</View>}
        </View>
        {!look.people && <View style={styles.footer}>{lines}</View>}
      </Pressable>
      {!disabled && (
        <View style={[styles.actions, { backgroundColor: styleId === 'j4' ? '#37222ee8' : '#fff2e4de' }]}>
          {props.actions}
        </View>
      )}
    </View>
  );
}

/**
 * The picture has a `minHeight` rather than a height, so a long title makes the card grow. A
 * look's own `paddingBottom` wins over the vertical padding here.
 */
const styles = StyleSheet.create({
  face: { overflow: 'hidden' },
  picture: { paddingVertical: 14 },
  people: { fontSize: 15, lineHeight: 21 },
  small: { fontSize: 13 },
  status: { fontSize: 13, lineHeight: 18 },
  below: { marginTop: 3 },
  footer: { paddingHorizontal: 14, paddingVertical: 8 },
  actions: { position: 'absolute', top: 5, right: 5, borderRadius: 22 },
});
