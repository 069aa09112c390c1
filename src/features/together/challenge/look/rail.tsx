/*
 * Puts a list row on a vertical line that reaches beyond it above and below, so that neighbouring
 * rows seem joined. The look decides whether the leading picture itself stands on the line or a
 * dot does.
 */
import type { ComponentProps } from 'react';
import { StyleSheet, View } from 'react-native';
import { useChallengeLook, useUnits } from './challenge-look';
import { ChallengeRow } from './row';

type RailRowProps = ComponentProps<typeof ChallengeRow> & {
  /** Nothing has happened here yet. */
  isWaiting: boolean;
};

/** A row on the line that joins all of its list. */
export function RailRow({ isWaiting, leading, ...row }: RailRowProps) {
  const { relay, accent, line } = useChallengeLook();
  const unit = useUnits();
  // Half of the face puts the line behind its middle. The leading picture goes before the row here
  // and isn't passed on, or it would show twice. isWaiting changes nothing in this variant.
  if (relay.rail === 'faces') {
    return (
      <View style={[styles.row, { gap: unit(4) }]}>
        <View style={[styles.line, { left: unit(relay.face / 2), width: 1, backgroundColor: line }]} />
        {leading}
        <View style={styles.fill}>
          <ChallengeRow {...row} />
        </View>
      </View>
    );
  }
  // The dot is 5 units wide and the line covers units 2 to 3, so both have their middle at 2.5.
  // Changing one needs the other changed too.
  const side = unit(5);
  return (
    <View style={{ paddingLeft: unit(7) }}>
      <View style={[styles.line, { left: unit(2), width: unit(1), backgroundColor: line }]} />
      <View
        style={[
          styles.dot,
          { width: side, height: side, borderRadius: side / 2, borderColor: accent },
          { backgroundColor: isWaiting ? line : accent },
        ]}
      />
      <ChallengeRow {...row} leading={leading} />
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  fill: { flex: 1, minWidth: 0 },
  // Into the gaps between the rows.
  line: { position: 'absolute', top: -5, bottom: -5 },
  dot: { position: 'absolute', left: 0, top: '44%', borderWidth: 1.4 },
});
