import type { ReactNode } from 'react';
import { StyleSheet, type TextStyle, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { longestWord } from '@/basics/longest-word';
import { within } from '@/basics/within';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { useActivityHeading } from '../../frame/activity-host';
import { type HeadingTextBox, headingLayout, pictureScene, type RolesScene } from './headings';
import { type PrintRun, rolesPrintRun } from './letterpress';
import { RolesArt } from './pictures';
import { type RolesSkin, useRolesSkin } from './skin';

/** A field in place of a line of the heading. */
export type HeadingInput = {
  id: string;
  label: string;
  value: string;
  onChangeText: (text: string) => void;
  maxLength: number;
  editable: boolean;
};

type RolesHeadingProps = {
  scene: RolesScene;
  title: string;
  detail?: string;
  /** What the head of the screen calls the page, other than `title`. */
  navTitle?: string;
  titleInput?: HeadingInput | undefined;
  detailInput?: HeadingInput | undefined;
  /** In place of the detail. */
  detailNode?: ReactNode;
  /** In the upper right corner. */
  action?: ReactNode;
  /** Above the title: `top` is where on the screen it begins. */
  prelude?: { top: number; height: number; node: ReactNode } | undefined;
};

/** Titles of these scenes stand in the middle of a stage, word by word. */
const STACKED: readonly RolesScene[] = ['complete', 'conflict', 'hide'];

/** The upper end of a page: its picture, and on it what the page is called. */
export function RolesHeading(props: RolesHeadingProps) {
  const { scene, title, detail, navTitle = title, titleInput, detailInput, detailNode, action, prelude } = props;
  useActivityHeading(scene, navTitle);
  const skin = useRolesSkin();
  const { id, px, inset, layout } = skin;
  const { end, title: titleBox, detail: detailBox, isCentred = false } = headingLayout(id, scene);
  const start = layout.refBodyStart;
  const run = id === 'print' && titleBox && !titleInput ? rolesPrintRun(title, scene, titleBox) : undefined;
  const isStacked = id === 'theatre' && STACKED.includes(scene);
  const textTop = (titleBox ?? detailBox)?.[1] ?? end;
  const lines = isStacked ? (scene === 'hide' ? 3 : 2) : id === 'print' && scene === 'hide' ? 2 : 1;
  const titleHeight = run?.height ?? (titleBox ? titleBox[3] * 1.12 * lines : 0);
  const placeOf = ([left, , width]: HeadingTextBox) => ({
    marginLeft: px(left),
    width: px(Math.min(width, layout.refWidth - left - 3)),
  });
  const light = id === 'theatre' || (id === 'garden' && scene === 'audience') ? '#fff5e7' : undefined;
  const line = { skin, isCentred, light };
  const whole = {
    marginHorizontal: -px(inset),
    minHeight: px(Math.max(0, end - start)),
    paddingTop: px(Math.max(0, (prelude?.top ?? textTop) - start)),
  };
  return (
    <View style={whole}>
      {id === 'garden' && scene === 'complete' && (
        <RolesArt
          folder="roles-surfaces"
          kind="sprout"
          width={60}
          height={61}
          style={[styles.placed, { left: px(27), top: px(212 - start) }]}
        />
      )}
      {id !== 'garden' && (
        <RolesArt
          folder="roles-surfaces"
          kind={`heading-${pictureScene(scene)}`}
          height={end - start}
          resizeMode="stretch"
          style={[styles.placed, styles.upper]}
        />
      )}
      {prelude && <View style={{ minHeight: px(prelude.height), paddingHorizontal: px(20) }}>{prelude.node}</View>}
      {titleBox && (
        <View
          style={[
            placeOf(titleBox),
            { minHeight: px(titleHeight) },
            prelude && { marginTop: px(Math.max(0, textTop - prelude.top - prelude.height)) },
          ]}
        >
          {run ? (
            <RolesPrintHeading text={title} scene={scene} run={run} px={px} />
          ) : isStacked ? (
            <StackedTitle text={title} size={stackedSize(title, titleBox, lines)} {...line} />
          ) : (
            <HeadingLine
              isTitle
              // The picture of the example begins right below; this contest stands on a sheet of paper.
              isOneLine={!!titleInput || scene === 'example' || (id === 'workshop' && scene === 'conflict')}
              text={title}
              input={titleInput}
              box={titleBox}
              {...line}
            />
          )}
        </View>
      )}
      {detailBox && (detail || detailInput || detailNode) && (
        <View style={[placeOf(detailBox), { marginTop: px(Math.max(0, detailBox[1] - textTop - titleHeight)) }]}>
          {detailNode ?? <HeadingLine text={detail ?? ''} input={detailInput} box={detailBox} {...line} />}
        </View>
      )}
      {action && (
        <View style={[styles.action, { top: px(Math.max(0, textTop - start - 3)), right: px(11) }]}>{action}</View>
      )}
    </View>
  );
}

type Line = { skin: RolesSkin; isCentred: boolean; light: string | undefined };
type HeadingLineProps = Line & {
  text: string;
  input: HeadingInput | undefined;
  box: HeadingTextBox;
  isTitle?: boolean;
  isOneLine?: boolean;
};

function HeadingLine({
  skin,
  isCentred,
  light,
  text,
  input,
  box,
  isTitle = false,
  isOneLine = false,
}: HeadingLineProps) {
  const { id, heading, ink, muted, font, px } = skin;
  const size = isTitle
    ? titleSize(input ? input.value || input.label : text, box, LETTER_WIDTH[id], isOneLine)
    : box[3];
  const style: TextStyle = {
    color: light ?? (isTitle ? heading : ink),
    fontFamily: isTitle ? font : 'sans-serif',
    fontSize: px(size),
    lineHeight: px(size * (isTitle ? 1.12 : 1.24)),
    fontWeight: isTitle && id !== 'theatre' ? '800' : '400',
    textAlign: isCentred ? 'center' : 'left',
  };
  if (!input) {
    return (
      <SectionText matchIos accessibilityRole={isTitle ? 'header' : undefined} style={style}>
        {text}
      </SectionText>
    );
  }
  const { id: testID, label, ...field } = input;
  // A line height of its own would cut a field's letters on some phones.
  const { lineHeight: minHeight, ...written } = style;
  return (
    <SectionTextInput
      {...field}
      matchIos
      testID={testID}
      accessibilityLabel={label}
      placeholder={label}
      placeholderTextColor={light ?? muted}
      returnKeyType="done"
      style={[written, styles.field, { minHeight }]}
    />
  );
}

/** How wide a letter is, for its size: by the widest fonts that phones and browsers have. */
const LETTER_WIDTH: { readonly [look in RolesSkin['id']]: number } = {
  workshop: 0.76,
  theatre: 0.66,
  garden: 0.71,
  print: 0.71,
};

/** Titles that are a little too long are set smaller, others in several lines; no word is wider than its box. */
function titleSize(text: string, [, , width, size]: HeadingTextBox, letter: number, isOneLine: boolean): number {
  const whole = width / (letter * Math.max(1, text.length));
  if (isOneLine || whole > 0.69 * size) return within(whole, 17, size);
  return within(Math.min(width / (letter * longestWord(text)), 3 * whole), 17, size);
}

/** What takes more lines than there is room for is set a little smaller. */
function stackedSize(text: string, [, , width, size]: HeadingTextBox, lines: number): number {
  return within((lines * width) / (0.6 * text.length), 0.85 * size, size);
}

function StackedTitle({ text, size, skin: { px }, isCentred }: Line & { text: string; size: number }) {
  // A short word stays with the one that follows.
  const words = text.replace(/(^|\s)(\S)\s+/g, '$1$2\u00a0').split(/ +/);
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

type PrintHeadingProps = { text: string; scene: RolesScene; run: PrintRun; px: RolesSkin['px'] };

/** A title in wooden letters. */
function RolesPrintHeading({ text, scene, run: { width, height, letters, ink }, px }: PrintHeadingProps) {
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
  upper: { top: 0, left: 0 },
  action: { position: 'absolute', maxWidth: '49%' },
  field: { padding: 0, textAlignVertical: 'center' },
  stack: { flexDirection: 'row', flexWrap: 'wrap' },
  word: { maxWidth: '100%', fontFamily: 'serif', fontWeight: '400', color: '#f9eddf' },
});
