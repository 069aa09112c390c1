/*
 * Draws the title and detail lines of a heading in one of three forms: running text or an input
 * field, separately wrapped words, or wooden letters. The caller picks the form and places it on
 * the page; the text forms read just the width and usual size from their box. Sizes are estimated
 * from character counts instead of being measured, with a letter's width taken as a fraction of
 * the font size. Lengths stay in units of the look until `px` converts them in the styles.
 */
import { StyleSheet, type TextStyle, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { longestWord } from '@/basics/longest-word';
import { within } from '@/basics/within';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import type { RoleFrame } from '../../frame/looks/activity-look';
import type { HeadingTextBox } from '../../frame/looks/role-dress';
import type { PrintRun } from './letterpress';
import { RolesArt } from './pictures';
import type { RolesLook } from './roles-look';

/** A field in place of a line of the heading. */
export type HeadingInput = {
  id: string;
  label: string;
  value: string;
  onChangeText: (text: string) => void;
  maxLength: number;
  editable: boolean;
};

type Line = { look: RolesLook; isCentred: boolean; ink: string | undefined };
type HeadingLineProps = Line & {
  text: string;
  input: HeadingInput | undefined;
  box: HeadingTextBox;
  isTitle?: boolean;
  isOneLine?: boolean;
};

/** A line of a heading, or the field in its place. */
export function HeadingLine({
  look,
  isCentred,
  ink,
  text,
  input,
  box,
  isTitle = false,
  isOneLine = false,
}: HeadingLineProps) {
  const { titles, muted, px } = look;
  // A field is sized by its value, or by its label while empty, because the label then shows as
  // the placeholder. The title's size can therefore change while somebody types. A detail keeps
  // the size of its box at any length.
  const size = isTitle ? titleSize(input ? input.value || input.label : text, box, titles.letter, isOneLine) : box[3];
  const style: TextStyle = {
    color: ink ?? (isTitle ? titles.ink : (titles.detailInk ?? look.ink)),
    fontFamily: isTitle ? titles.font : 'sans-serif',
    fontSize: px(size),
    lineHeight: px(size * (isTitle ? 1.12 : 1.24)),
    fontWeight: isTitle ? titles.weight : '400',
    textAlign: isCentred ? 'center' : 'left',
  };
  if (!input) {
    return (
      <SectionText matchIos accessibilityRole={isTitle ? 'header' : undefined} style={style}>
        {text}
      </SectionText>
    );
  }
  // `id` and `label` are taken out because they go to props of other names; what is left is spread
  // onto the field unchanged.
  const { id: testID, label, ...field } = input;
  // A line height of its own would cut a field's letters on some phones.
  const { lineHeight: minHeight, ...written } = style;
  // The line height comes back as a minimum height, so the field still takes up the height of one
  // line of the text it replaces.
  return (
    <SectionTextInput
      {...field}
      matchIos
      testID={testID}
      accessibilityLabel={label}
      placeholder={label}
      placeholderTextColor={muted}
      returnKeyType="done"
      style={[written, styles.field, { minHeight }]}
    />
  );
}

/** Titles that are a little too long are set smaller, others in several lines; no word is wider than its box. */
function titleSize(text: string, [, , width, size]: HeadingTextBox, letter: number, isOneLine: boolean): number {
  // `whole` is the size at which all the text fits on one line. With a width of 336, a letter of
  // 0.5 and a size of 38, 20 characters give 33.6, above 0.69 * 38 = 26.2, so the title shrinks to
  // 33.6. With 40 characters it is 16.8, so the title wraps, and its longest word limits the size
  // instead. Counting at least one character avoids a division by zero for empty text.
  const whole = width / (letter * Math.max(1, text.length));
  if (isOneLine || whole > 0.69 * size) return within(whole, 17, size);
  return within(Math.min(width / (letter * longestWord(text)), 3 * whole), 17, size);
}

/**
 * `ink` is left out because the words have a fixed colour in `styles.word`.
 */
type StackedTitleProps = Omit<Line, 'ink'> & { text: string; box: HeadingTextBox; lines: number };

/** A title that stands in several lines, word by word. */
export function StackedTitle({ text, box: [, , width, usual], lines, look: { px }, isCentred }: StackedTitleProps) {
  // What takes more lines than there is room for is set a little smaller.
  const size = within((lines * width) / (0.6 * text.length), 0.85 * usual, usual);
  // A short word stays with the one that follows.
  const words = text.replace(/(^|\s)(\S)\s+/g, '$1$2\u00a0').split(/ +/);
  // Each word is a text of its own, so the container carries the full title as one header for
  // screen readers. A word still too wide for its row shrinks by itself, down to 0.62 of the size.
  return (
    <View
      accessible
      accessibilityRole="header"
      accessibilityLabel={text}
      style={[styles.stack, { columnGap: px(0.2 * size), justifyContent: isCentred ? 'center' : 'flex-start' }]}
    >
      {words.map(word => (
        <SectionText
          key={word}
          matchIos
          numberOfLines={1}
          adjustsFontSizeToFit
          minimumFontScale={0.62}
          style={[styles.word, { fontSize: px(size), lineHeight: px(size * 1.12) }]}
        >
          {word}
        </SectionText>
      ))}
    </View>
  );
}

type WoodenTitleProps = { text: string; scene: RoleFrame; run: PrintRun; px: RolesLook['px'] };

/** A title in wooden letters. */
export function WoodenTitle({ text, scene, run: { width, height, letters, ink }, px }: WoodenTitleProps) {
  // The box has the size of the run, and the `viewBox` uses the same units, so glyph positions
  // need no `px`. `RolesArt` converts its own width and height, but the offsets in its style must
  // be converted here.
  return (
    <View
      accessible
      accessibilityRole="header"
      accessibilityLabel={text}
      style={{ width: px(width), height: px(height) }}
    >
      {ink ? (
        <RolesArt
          folder="roles-surfaces"
          kind={`ink-${scene}`}
          width={ink.width}
          height={ink.height}
          resizeMode="stretch"
          style={[styles.placed, { left: px(ink.x), top: px(ink.y) }]}
        />
      ) : (
        <Svg width="100%" height="100%" viewBox={`0 0 ${width} ${height}`} aria-hidden>
          {letters.map(({ glyph, x, y, scale }) => (
            <Path
              key={x + y * width}
              d={glyph.path}
              fill={glyph.ink}
              fillRule="evenodd"
              transform={`translate(${x} ${y}) scale(${scale})`}
            />
          ))}
        </Svg>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  placed: { position: 'absolute' },
  field: { padding: 0, textAlignVertical: 'center' },
  stack: { flexDirection: 'row', flexWrap: 'wrap' },
  word: { maxWidth: '100%', fontFamily: 'serif', fontWeight: '400', color: '#f9eddf' },
});
