/*
 * Builds the heading of a page from what the look describes for its scene: a panorama across the
 * full width, and below it a row of parts with an object beside them. A part is a line of text, a
 * strip with a picture, or a plate with lines of its own. Texts all go through lookText, which
 * puts in the title or subtitle of the page or translates a phrase of the look, and empty ones are
 * left out.
 */
import { useContext } from 'react';
import { Image, StyleSheet, View, type ViewStyle } from 'react-native';
import { useActivityLayout } from '../../frame/activity-layout';
import type { ChallengeScene } from '../../frame/looks/activity-look';
import type { ChallengeHeading, HeadingPart, Line, Picture } from '../../frame/looks/challenge-dress';
import {
  ChallengeSceneContext,
  challengeArt,
  lookText,
  type PageWords,
  useChallengeLook,
  usePlace,
  useUnits,
} from './challenge-look';
import { ChallengeSurface } from './surface';
import { Words } from './words';

/** What a page is about, as its look says that. `scene` is for the heading of another page. */
export function ChallengePageHeading({ scene: other, ...words }: PageWords & { scene?: ChallengeScene }) {
  const own = useContext(ChallengeSceneContext);
  // A scene given by the caller wins over that of the context, but only for choosing the entry in
  // headings; the components below read the context themselves.
  const scene = other ?? own;
  const { headings } = useChallengeLook();
  const unit = useUnits();
  // A scene without a heading of its own takes the one called other. Without parts only the
  // panorama can show.
  const { panorama, parts = [], object, inset = 0, height = 0 } = headings[scene] ?? headings.other;
  const picture = object && <ObjectPicture picture={object.picture} />;
  // Also true when there is no object at all: words start at the left only when a picture stands
  // before them.
  const isCentred = !object?.isFirst;
  // Empty lines are dropped here and not just in HeadingLine, so that a heading of nothing but
  // empty lines draws no row. With a lone part that says the subtitle, and no subtitle on the
  // page, said is empty, and the minimum height and the object go too. Strips and plates have no
  // says of their own and stay.
  const said = parts.filter(part => !('says' in part) || lookText(part.says, words));
  return (
    <>
      {panorama && <Panorama {...panorama} words={words} />}
      {said.length > 0 && (
        <View style={[styles.row, { gap: unit(5), minHeight: unit(height), marginHorizontal: unit(inset) }]}>
          {object?.isFirst && picture}
          <View style={[styles.parts, { gap: unit(2.5) }]}>
            {said.map((part, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they stay in their places
              <Part key={place} part={part} words={words} isCentred={isCentred} />
            ))}
          </View>
          {!object?.isFirst && picture}
        </View>
      )}
    </>
  );
}

/**
 * The kinds are told apart by the key they have: says is a line, strip a picture, and what is left
 * after both checks is a plate.
 */
function Part({ part, words, isCentred }: { part: HeadingPart; words: PageWords; isCentred: boolean }) {
  const { side } = usePlace();
  const unit = useUnits();
  if ('says' in part) return <HeadingLine {...part} words={words} isCentred={isCentred} />;
  // The page is padded by side units, so a margin of 2 - side brings the strip out to 2 units from
  // its edge. With a side of 10 that is -8 units on both sides.
  if ('strip' in part) {
    return (
      <View style={{ marginHorizontal: unit(2 - side) }}>
        <ObjectPicture picture={part.strip} />
      </View>
    );
  }
  // The says of a line is its key in the list, so no two lines of one plate may say the same.
  // Lines are centred only when no object stands before them.
  const { plate, height, lines, object } = part;
  return (
    <View
      style={[
        styles.plate,
        // Clear of the lamps around it.
        { minHeight: unit(height), paddingHorizontal: unit(12), paddingVertical: unit(plate === 'marquee' ? 9 : 4) },
      ]}
    >
      <ChallengeSurface kind={plate} />
      <View style={[styles.row, { gap: unit(5) }]}>
        {object && <ObjectPicture picture={object} />}
        <View style={[styles.words, { gap: unit(1.5) }]}>
          {lines.map(line => (
            <HeadingLine key={line.says} {...line} words={words} isCentred={!object} />
          ))}
        </View>
      </View>
    </View>
  );
}

type HeadingLineProps = Omit<Line, 'isBold'> & {
  isBold?: boolean;
  words: PageWords;
  isCentred: boolean;
};

/**
 * Lines of a plate aren't filtered beforehand, so the check for empty text here is what keeps them
 * from taking a gap. Bold ones are announced as headers.
 */
function HeadingLine({ says, size, isBold = false, ink, type, words, isCentred }: HeadingLineProps) {
  const text = lookText(says, words);
  if (!text) return null;
  return (
    <Words
      accessibilityRole={isBold ? 'header' : undefined}
      size={size}
      bold={isBold}
      centred={isCentred}
      colour={ink}
      style={type}
    >
      {text}
    </Words>
  );
}

/**
 * Width and height are in units of the page. The picture is fitted into that box without
 * distortion, and screen readers skip it.
 */
function ObjectPicture({ picture: [name, width, height] }: { picture: Picture }) {
  const unit = useUnits();
  return (
    <Image
      aria-hidden
      source={challengeArt(name)}
      resizeMode="contain"
      fadeDuration={0}
      style={[styles.picture, { width: unit(width), height: unit(height) }]}
    />
  );
}

type PanoramaProps = NonNullable<ChallengeHeading['panorama']> & { words: PageWords };

/** Reaches over the margins of the page. */
function Panorama({ size, sign, says = 'title', words }: PanoramaProps) {
  // The scene is part of the name of the picture, together with the id of the look.
  const scene = useContext(ChallengeSceneContext);
  const { id } = useChallengeLook();
  const { width } = useActivityLayout();
  const { side } = usePlace();
  const unit = useUnits();
  // People name their groups as they like; what the app itself says there is short, and those signs are low.
  const isName = says === 'subtitle';
  // The height keeps the proportions in size: with [760, 300] on a screen 380 wide it is 150. The
  // negative margins take back the side padding of the page, without which the full width would
  // start too far in.
  return (
    <View style={{ width, height: (width * size[1]) / size[0], marginHorizontal: -unit(side) }}>
      <Image
        aria-hidden
        source={challengeArt(`${id}-heading-${scene}`)}
        resizeMode="stretch"
        fadeDuration={0}
        style={styles.whole}
      />
      {sign && (
        <View style={[styles.sign, inside(sign)]}>
          <Words
            accessibilityRole="header"
            size={14.5}
            bold
            centred
            colour="#fff1d2"
            numberOfLines={isName ? 2 : 1}
            adjustsFontSizeToFit
            minimumFontScale={isName ? 0.76 : 0.5}
            style={{ flexShrink: 1, lineHeight: unit(17), fontFamily: 'serif' }}
          >
            {lookText(says, words)}
          </Words>
        </View>
      )}
    </View>
  );
}

/**
 * Percentages of the panorama, so the sign keeps to its spot in the picture at any width. For
 * example, [10, 40, 10, 20] leaves a box 80 percent wide and 40 percent high.
 */
function inside([left, top, right, bottom]: readonly [number, number, number, number]): ViewStyle {
  return { left: `${left}%`, top: `${top}%`, right: `${right}%`, bottom: `${bottom}%` };
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center' },
  parts: { flexShrink: 1, flexGrow: 1, alignItems: 'stretch' },
  words: { flexShrink: 1 },
  plate: { alignSelf: 'center', maxWidth: '100%', minWidth: '60%', justifyContent: 'center' },
  picture: { alignSelf: 'center' },
  whole: { width: '100%', height: '100%' },
  sign: { position: 'absolute', justifyContent: 'center', paddingHorizontal: 4 },
});
