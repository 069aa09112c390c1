/*
 * Draws numbered stops over a curved road, with those up to done in the passed colours. It is
 * hidden from screen readers, so progress has to be told elsewhere too.
 */
import { StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { SectionText } from '@/ui/kit/text/section-text';
import { useChallengeLook } from './challenge-look';

const MOST_STOPS = 6;

/** The steps of a challenge as stops of a road, in a look that has one. Of many steps the last is shown after the first ones. */
export function ChallengeRoad({ total, done }: { total: number; done: number }) {
  const { hasRoad } = useChallengeLook().relay;
  if (!hasRoad || total < 1) return null;
  // With a total of 10 there are six stops: 1, 2, 3, 4, 5 and 10. With 4 there are 1 to 4, as the
  // last place then holds its own number anyway. The numbers never repeat, so they can be keys.
  const count = Math.min(MOST_STOPS, total);
  const stops = Array.from({ length: count }, (_, place) => (place === count - 1 ? total : place + 1));
  // The path is stretched to the width of the view, while its stroke stays 4 wide. With 7 of 10
  // done, stops 1 to 5 are passed and 10 isn't.
  return (
    <View aria-hidden style={styles.road}>
      <Svg width="100%" height="100%" viewBox="0 0 100 44" preserveAspectRatio="none" style={StyleSheet.absoluteFill}>
        <Path
          d="M0 40Q12 22 26 22H100"
          fill="none"
          stroke="#b48b29"
          strokeWidth={4}
          vectorEffect="non-scaling-stroke"
        />
      </Svg>
      {stops.map(stop => (
        <View key={stop} style={[styles.stop, stop <= done && styles.passed]}>
          <SectionText style={[styles.number, stop <= done && styles.passedNumber]}>{stop}</SectionText>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  road: {
    alignSelf: 'stretch',
    height: 44,
    marginVertical: 3,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-around',
  },
  stop: {
    width: 28,
    height: 28,
    borderRadius: 14,
    borderWidth: 1.6,
    alignItems: 'center',
    justifyContent: 'center',
    borderColor: '#c6af82',
    backgroundColor: '#f8ecd5',
  },
  passed: { borderColor: '#384d23', backgroundColor: '#53662a' },
  number: { fontSize: 15, fontWeight: '700', color: '#6d6248' },
  passedNumber: { color: '#fff5d5' },
});
