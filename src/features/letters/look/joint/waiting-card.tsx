/*
 * Draws a card with a large pressable face and, over its corner, a separate button for further
 * actions. The look's `card` function turns the width and the text scale into measures and
 * colours, and the title is then fitted to the room these leave. The lines on the person and the
 * status go either into the picture or into a footer below it.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { SectionText } from '@/ui/kit/text/section-text';
import { envelopeLooks, type JointStyle } from '../../looks/look-list';
import { Plate } from '../plate';
import { coverSize, titleScale } from '../title-size';

type JointWaitingCardProps = {
  lookId: JointStyle;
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
  const { lookId, letter, width, status, scale, disabled = false } = props;
  const { id, title, from } = letter;
  // The name is that of the other person in both cases; `from` only decides whether they are
  // called the sender or the recipient.
  const people = t(from === 'peer' ? 'Отправитель: {0}' : 'Получатель: {0}', [props.peer]);
  const { display, cover, card } = envelopeLooks[lookId];
  const look = card(width, scale);
  // Enlargement by the system counts up to 1.3 for the title. A look size of 24 at a scale of 2
  // and a title scale of 1 thus asks for 31.2, and `coverSize` fits that to the room.
  const fontSize = coverSize(title, look.room, look.size * titleScale(title) * Math.min(scale, 1.3));
  // Made once and placed at one of two points below, so both layouts read the same.
  const lines = (
    <View style={look.hasFooter ? styles.footer : styles.below}>
      <SectionText numberOfLines={1} style={[styles.people, look.people]}>
        {people}
      </SectionText>
      <SectionText numberOfLines={look.statusLines ?? 1} style={[styles.status, look.status]}>
        {status}
      </SectionText>
    </View>
  );
  const boxShadow = `0px 3px 5px ${look.shadow}`;
  const box = { boxShadow, borderRadius: look.corner, backgroundColor: look.ground, marginHorizontal: look.margin };
  // The actions lie beside the face and not inside it, so pressing them does not open the letter,
  // and they come last to stay on top. While disabled, the face takes neither a press nor a long
  // press, and the actions are gone.
  return (
    <View testID={`together-card-${id}`} style={box}>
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
          {!look.isPlain && <Plate source={cover} />}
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
      {!disabled && <View style={[styles.actions, { backgroundColor: look.actions }]}>{props.actions}</View>}
    </View>
  );
}

/**
 * The face clips the picture, so it needs the same corner as the box that carries the shadow.
 */
const styles = StyleSheet.create({
  face: { overflow: 'hidden' },
  picture: { paddingVertical: 14 },
  people: { fontSize: 15, lineHeight: 21 },
  status: { fontSize: 13, lineHeight: 18 },
  below: { marginTop: 3 },
  footer: { paddingHorizontal: 14, paddingVertical: 8 },
  actions: { position: 'absolute', top: 5, right: 5, borderRadius: 22 },
});
