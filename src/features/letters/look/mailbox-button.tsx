import { Pressable, StyleSheet, View } from 'react-native';
import { within } from '@/basics/within';
import { artwork } from '@/platform/artwork';
import { useWindowSize } from '@/platform/window-frame';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import type { EnvelopePalette, EnvelopeStyleId } from './envelope-styles';
import { Plate } from './plate';
import { bookFace } from './support/pictures';

/** Where the button stands: in a mailbox, beside what is being written, in a letter, or on its cover. */
type Treatment = 'list' | 'compose' | 'read' | 'cover';

const drawn = (name: string) => artwork(`envelope-reference/buttons/${name}`);

const materials = {
  s1: { source: drawn('s1'), label: '#fffaf3', edge: '#142e7c', radius: 13, shadow: '#4b361f32', height: 54 },
  s2: { source: drawn('s2'), label: '#fff6e2', edge: '#253d26', radius: 19, shadow: '#50351925', height: 52 },
  s3: { source: drawn('s3'), label: '#fff9e8', edge: '#b74725', radius: 32, shadow: '#78381928', height: 56 },
  s4: { source: drawn('s4'), label: '#20121c', edge: '#ffa879', radius: 14, shadow: '#04020b88', height: 52 },
  j1: { source: drawn('j1'), label: '#201522', edge: '#e0a351', radius: 27, shadow: '#87643c30', height: 54 },
  j2: { source: drawn('j2'), label: '#fff9eb', edge: '#166c66', radius: 16, shadow: '#344a3c35', height: 54 },
  j3: { source: drawn('j3'), label: '#fff1d9', edge: '#cc8163', radius: 24, shadow: '#3c180768', height: 54 },
  j4: { source: drawn('j4'), label: '#281521', edge: '#d8a969', radius: 18, shadow: '#10040be0', height: 55 },
};

const alternates = {
  s2: { source: drawn('s2-cover'), label: '#233423', edge: '#e1cba5' },
  s3: { source: drawn('s3-compose'), label: '#fff7ed', edge: '#ead4ca' },
  s4: { source: drawn('s4-compose'), label: '#f7e8f4', edge: '#604561' },
  j1: { source: drawn('j1-cool'), label: '#fff7ed', edge: '#292448' },
};

/** Another material for the same style, where its own would not stand out. */
function alternate(style: EnvelopeStyleId | undefined, treatment: Treatment, isCool: boolean) {
  if (style === 's2' && treatment === 'cover') return alternates.s2;
  if ((style === 's3' || style === 's4') && (treatment === 'compose' || treatment === 'read')) return alternates[style];
  return style === 'j1' && isCool ? alternates.j1 : undefined;
}

type SupportMailboxButtonProps = {
  label: string;
  onPress: () => void;
  /** Light, on the ground of cards. */
  secondary?: boolean;
  /** Light, without a ground. */
  outlined?: boolean;
  disabled?: boolean;
  compact?: boolean;
  /** Compact, for something new. */
  plus?: boolean;
  icon?: IconName;
  palette: Pick<EnvelopePalette, 'background' | 'ink' | 'onAccent' | 'accent' | 'line' | 'surface'>;
  themeId?: EnvelopeStyleId;
  treatment?: Treatment;
  accentVariant?: 'cool' | undefined;
  /** Plain colours in place of the material. */
  solid?: { fill: string; ink: string } | undefined;
  testID?: string;
};

/** Below these something is drawn, which a faded button would show through its words. */
const isAboveDrawing = (id: EnvelopeStyleId | undefined) => id === 'j2' || id === 'j4';

/** The button of all pages of letters, made of what their style is made of. */
export function SupportMailboxButton(props: SupportMailboxButtonProps) {
  const { label, onPress, outlined, disabled = false, plus, palette, themeId, treatment = 'list', solid } = props;
  const scale = within((useWindowSize().width - 36) / 316, 0.83, 1.09);
  const isLight = Boolean(props.secondary || outlined);
  const isCompact = Boolean(plus || props.compact || themeId?.startsWith('s'));
  const material = themeId && materials[themeId];
  const face = alternate(themeId, treatment, props.accentVariant === 'cool') ?? material;

  const fullHeight = isLight ? 46 : (material?.height ?? 52);
  const minHeight = Math.max(44, (isCompact ? (isLight ? 40 : 43) : fullHeight) * scale);
  const borderRadius = (material?.radius ?? 14) * scale;
  const ink = solid?.ink ?? (isLight ? palette.ink : (face?.label ?? palette.onAccent));
  const borderColor = solid?.fill ?? (isLight ? palette.line : (face?.edge ?? palette.accent));
  const ground = outlined ? 'transparent' : isLight ? palette.surface : palette.accent;
  const size = isCompact ? (isLight ? 16 : 17) : isLight ? 17 : 19;
  const icon = props.icon ?? (plus ? 'plus' : undefined);
  const isBook = !isLight && themeId === 's2' && treatment === 'cover';
  return (
    <Pressable
      testID={props.testID}
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { minHeight, borderRadius },
        !isLight && material && !pressed && !disabled && { boxShadow: `0px 2px 3px ${material.shadow}` },
        pressed && styles.pressed,
        disabled && isAboveDrawing(themeId) && { backgroundColor: palette.background },
      ]}
    >
      <View
        style={[
          styles.face,
          { borderRadius, borderColor, backgroundColor: solid?.fill ?? ground },
          disabled && styles.disabled,
        ]}
      >
        {face && !isLight && !solid && (
          <>
            <Plate source={face.source} />
            {themeId === 's1' && <View style={styles.veil} />}
          </>
        )}
        <View style={[styles.content, { minHeight: minHeight - 2 * StyleSheet.hairlineWidth }]}>
          {icon && <Icon name={icon} size={Math.round(20 * scale)} color={ink} />}
          <SectionText
            matchIos
            style={[
              styles.label,
              {
                color: ink,
                fontSize: Math.round(size * scale),
                lineHeight: Math.round((isCompact ? 22 : 24) * scale),
                fontWeight: isLight ? '500' : '600',
              },
              isBook && styles.book,
            ]}
          >
            {label}
          </SectionText>
        </View>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { width: '100%' },
  pressed: { transform: [{ translateY: 1 }] },
  disabled: { opacity: 0.55 },
  face: { overflow: 'hidden', borderWidth: StyleSheet.hairlineWidth },
  veil: { ...StyleSheet.absoluteFill, backgroundColor: '#65748b66' },
  content: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 7,
    paddingHorizontal: 12,
    paddingVertical: 5,
  },
  label: { flexShrink: 1, textAlign: 'center' },
  book: { fontFamily: bookFace },
});
