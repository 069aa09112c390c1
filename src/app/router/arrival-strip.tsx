/*
 * Finds the latest arrival that has a text and draws that text as a strip. Arrivals without one
 * are passed over, and with none left the hook gives undefined, so there is nothing to draw.
 */
import { StyleSheet, View } from 'react-native';
import { usePart } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { type Arrival, arrivals } from '@/screens/shell/arrivals';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** What waits and says so; of several, the latest. */
export const useWaitingArrival = () => usePart(arrivals, all => all.findLast(({ text }) => text));

/** A strip above everything else that says where a tap has gone. */
export function ArrivalStrip({ arrival: { text = '', name } }: { arrival: Arrival }) {
  // The name fills {0} of the translated text: «{0}» with Anna becomes «Anna». Without a name the
  // list of values is empty.
  return (
    <View style={looks.strip}>
      <SectionText accessibilityLiveRegion="polite" style={looks.text}>
        {t(text, name === undefined ? [] : [name])}
      </SectionText>
    </View>
  );
}

const looks = themedStyles(() => ({
  strip: {
    paddingHorizontal: uiSize(18),
    paddingVertical: uiSize(10),
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: colors.line,
    backgroundColor: colors.blueLight,
  },
  text: { fontSize: uiSize(14), lineHeight: uiSize(19), color: colors.ink },
}));
