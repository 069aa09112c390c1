import { Image, StyleSheet, View, type ViewStyle } from 'react-native';
import { useLanguage } from '@/core/i18n/use-language';
import { useActivityLayout } from '../../frame/activity-layout';
import type { ChallengeScene } from '../../frame/looks/activity-look';
import type { ChallengeHeading } from '../../frame/looks/challenge-dress';
import { challengeArt, PAGE_MARGIN, useChallengeLook, useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';
import { Words } from './words';

type HeadingProps = { scene: ChallengeScene; title: string; subtitle?: string | undefined };

/** What a page is called, as its look says that. */
export function ChallengePageHeading({ scene, title, subtitle }: HeadingProps) {
  useLanguage();
  const { headings, heading: usual, plate: style } = useChallengeLook();
  const unit = useUnits();
  const known = headings[scene];
  const heading = known === undefined ? usual : known;
  if (!heading) return null;
  const { panorama, strip, plate, object, inset = 0, hasTitle = !panorama } = heading;
  const isAllOnPlate = !!panorama || !!style.holdsAll;
  const isCentred = !object && !strip;
  const name = hasTitle && (
    <Words
      accessibilityRole="header"
      size={plate ? 12.5 : 12}
      bold
      numberOfLines={2}
      adjustsFontSizeToFit
      minimumFontScale={0.7}
      centred={isCentred}
      colour={plate && style.ink}
      style={plate && style.type}
    >
      {title}
    </Words>
  );
  const about = !!subtitle && (
    <Words size={8} centred={isCentred} colour={plate && !panorama && isAllOnPlate ? style.ink : undefined}>
      {subtitle}
    </Words>
  );
  const words = (
    <View style={[styles.row, { gap: unit(6), marginHorizontal: unit(inset) }]}>
      {object && <Picture picture={object} />}
      <View style={[styles.words, { gap: unit(1.5) }]}>
        {name}
        {(!plate || isAllOnPlate) && about}
      </View>
    </View>
  );
  return (
    <>
      {panorama && <Panorama scene={scene} panorama={panorama} title={title} />}
      {strip && <Picture picture={strip} />}
      {plate ? (
        <View style={[styles.plate, { minHeight: unit(28), paddingHorizontal: unit(14), paddingVertical: unit(5) }]}>
          <ChallengeSurface kind={plate} />
          {words}
        </View>
      ) : (
        (hasTitle || !panorama) && words
      )}
      {plate && !isAllOnPlate && about}
    </>
  );
}

function Picture({ picture: [name, width, height] }: { picture: NonNullable<ChallengeHeading['object']> }) {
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

type PanoramaProps = { scene: ChallengeScene; panorama: NonNullable<ChallengeHeading['panorama']>; title: string };

/** Reaches over the margins of the page. */
function Panorama({ scene, panorama: { size, sign }, title }: PanoramaProps) {
  const { id, plate } = useChallengeLook();
  const { width } = useActivityLayout();
  const unit = useUnits();
  return (
    <View style={{ width, height: (width * size[1]) / size[0], marginHorizontal: -unit(PAGE_MARGIN) }}>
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
            size={10}
            bold
            centred
            colour={plate.ink}
            numberOfLines={2}
            adjustsFontSizeToFit
            minimumFontScale={0.6}
            style={{ flexShrink: 1, ...plate.type }}
          >
            {title}
          </Words>
        </View>
      )}
    </View>
  );
}

function inside([left, top, right, bottom]: readonly [number, number, number, number]): ViewStyle {
  return { left: `${left}%`, top: `${top}%`, right: `${right}%`, bottom: `${bottom}%` };
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center' },
  words: { flexShrink: 1 },
  plate: { alignSelf: 'center', maxWidth: '100%', minWidth: '60%', justifyContent: 'center' },
  picture: { alignSelf: 'center' },
  whole: { width: '100%', height: '100%' },
  sign: { position: 'absolute', justifyContent: 'center', paddingHorizontal: 4 },
});
