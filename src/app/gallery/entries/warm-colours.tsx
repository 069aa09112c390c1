import { View } from 'react-native';
import { AppText } from '@/ui/kit/text/app-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { socialColors } from '@/ui/theme/social-colors';
import { SurfaceGradient } from '@/ui/theme/surface-gradient';
import { colors } from '@/ui/theme/themed-styles';
import { togetherSketchPalette, type WarmPalette, warmTogetherPalette } from '@/ui/theme/warm-palette';
import type { GalleryEntry } from '../entries';

const tile = { padding: uiSize(10), borderRadius: uiSize(12), overflow: 'hidden', minWidth: uiSize(84) } as const;

function Sheet({ name, colours }: { name: string; colours: WarmPalette }) {
  const { bg, paper, line, ink, muted, error, accent, onAccent, accentSoft, rose, mint, honey, lilac, peach, sky } =
    colours;
  return (
    <View style={{ backgroundColor: bg, padding: uiSize(14), gap: uiSize(10) }}>
      <View style={{ ...tile, backgroundColor: paper, borderWidth: 1, borderColor: line }}>
        <AppText style={{ color: ink, fontSize: uiSize(17), fontWeight: '600' }}>{name}</AppText>
        {Object.entries({ muted, error }).map(([role, colour]) => (
          <AppText key={role} style={{ color: colour }}>
            {role}
          </AppText>
        ))}
      </View>
      <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) }}>
        {Object.entries({ accent, accentSoft, rose, mint, honey, lilac, peach, sky }).map(([pigment, colour]) => (
          <AppText
            key={pigment}
            style={{ ...tile, backgroundColor: colour, color: colour === accent ? onAccent : ink }}
          >
            {pigment}
          </AppText>
        ))}
      </View>
    </View>
  );
}

export const entry: GalleryEntry = {
  title: 'Warm colours, envelopes, gradients',
  draw: () => (
    <View style={{ gap: uiSize(12) }}>
      <Sheet name="Together" colours={warmTogetherPalette()} />
      <Sheet name="Sketch" colours={togetherSketchPalette()} />
      <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) }}>
        {Object.entries({ ...socialColors }).map(([name, colour]) => (
          <AppText
            key={name}
            style={{ ...tile, backgroundColor: colour, color: name === 'accent' ? socialColors.paper : colors.ink }}
          >
            {name}
          </AppText>
        ))}
      </View>
      <View style={{ flexDirection: 'row', gap: uiSize(8) }}>
        {[{}, { radial: true }, { radial: true, social: true, from: socialColors.envelope }].map(look => (
          <View key={JSON.stringify(look)} style={{ ...tile, flex: 1, height: uiSize(120) }}>
            <SurfaceGradient {...look} />
          </View>
        ))}
      </View>
    </View>
  ),
};
