/*
 * Draws a cover with the letter's title on a paper label in its middle part. The look supplies the
 * picture, the place of the label and the largest title size, so there are no branches by style
 * here and a new look needs only its entry in `envelopeLooks`.
 */
import { StyleSheet, View } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { envelopeLooks, type JointStyle } from '../../looks/look-list';
import { EnvelopeContentPaper } from '../content-paper';
import { Plate } from '../plate';
import { coverSize } from '../title-size';

/** A letter as the other one will find it. */
export function JointPreviewCover({ lookId, title, width }: { lookId: JointStyle; title: string; width: number }) {
  const { cover, display, preview, stationery } = envelopeLooks[lookId];
  // The title must fit the label inside its padding: at a width of 300 that is 0.7 * 300 - 24 =
  // 186. The 0.7 and the 24 repeat `styles.label`, so change them together.
  return (
    <View style={[styles.cover, { minHeight: width * preview.height }, preview.place]}>
      <Plate source={cover} mode={preview.mode} />
      <EnvelopeContentPaper
        lookId={lookId}
        testID="together-preview-cover-label"
        style={[styles.label, { borderColor: stationery.edge }]}
      >
        <SectionText
          matchIos
          style={[
            {
              color: stationery.ink,
              fontSize: coverSize(title, 0.7 * width - 24, preview.size),
              textAlign: 'center',
            },
            display && { fontFamily: display },
            preview.title,
          ]}
        >
          {title}
        </SectionText>
      </EnvelopeContentPaper>
    </View>
  );
}

const styles = StyleSheet.create({
  cover: { alignItems: 'center', paddingVertical: 20 },
  label: { width: '70%', paddingHorizontal: 12, paddingVertical: 5, borderRadius: 2, borderWidth: 1 },
});
