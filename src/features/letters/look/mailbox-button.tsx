/*
 * Draws a button in one of three forms: on the look's material, light, or in plain colours given
 * by the caller. Sizes come first, from the window's width and the look, then colours, then the
 * drawing. The outer element takes the press and casts the shadow, while the inner one clips the
 * material to the corners and fades when disabled.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { within } from '@/basics/within';
import { useWindowSize } from '@/platform/window-frame';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import type { ButtonPlace, EnvelopePalette, Fill } from '../looks/envelope-look';
import { type EnvelopeStyleId, envelopeLooks } from '../looks/look-list';
import { Plate } from './plate';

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
  lookId: EnvelopeStyleId;
  treatment?: ButtonPlace;
  /** Plain colours in place of the material. */
  solid?: Fill | undefined;
  testID?: string;
};

/** The button of all pages of letters, made of what their style is made of. */
export function SupportMailboxButton(props: SupportMailboxButtonProps) {
  const { label, onPress, outlined, disabled = false, plus, palette, lookId, treatment = 'list', solid } = props;
  // A window 352 wide gives exactly 1. At 320 it is 284 / 316, about 0.9, and from about 381 on it
  // stays at 1.09.
  const scale = within((useWindowSize().width - 36) / 316, 0.83, 1.09);
  const isLight = Boolean(props.secondary || outlined);
  const look = envelopeLooks[lookId].button;
  const isCompact = Boolean(plus || props.compact || look.isLow);
  // A place without a face of its own uses the look itself. Only the picture, label colour, edge
  // and font change with the place; height, radius, shadow and veil are read from `look` in any
  // case.
  const face = look.elsewhere?.[treatment] ?? look;

  const fullHeight = isLight ? 46 : look.height;
  // Never lower than 44, however small the scale. A light compact button is always at that floor,
  // since 40 * 1.09 is only 43.6.
  const minHeight = Math.max(44, (isCompact ? (isLight ? 40 : 43) : fullHeight) * scale);
  const borderRadius = look.radius * scale;
  // Plain colours win over both the light and the material form, here, for the border and for the
  // ground.
  const ink = solid?.ink ?? (isLight ? palette.ink : face.label);
  const borderColor = solid?.fill ?? (isLight ? palette.line : face.edge);
  // An outlined button has no ground even if it is `secondary` too. The accent lies under the
  // material and shows until the picture is drawn.
  const ground = outlined ? 'transparent' : isLight ? palette.surface : palette.accent;
  const size = isCompact ? (isLight ? 16 : 17) : isLight ? 17 : 19;
  // A given icon goes before the plus sign, though `plus` still makes the button compact.
  const icon = props.icon ?? (plus ? 'plus' : undefined);
  // A disabled face is partly transparent, so a look that lies above a drawing puts the page's
  // colour behind it to keep the drawing from showing through. The shadow goes while the button is
  // pressed or disabled.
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
        !isLight && !pressed && !disabled && { boxShadow: `0px 2px 3px ${look.shadow}` },
        pressed && styles.pressed,
        disabled && look.isAboveDrawing && { backgroundColor: palette.background },
      ]}
    >
      <View
        style={[
          styles.face,
          { borderRadius, borderColor, backgroundColor: solid?.fill ?? ground },
          disabled && styles.disabled,
        ]}
      >
        {!isLight && !solid && (
          <>
            <Plate source={face.source} />
            {look.veil && <View style={[StyleSheet.absoluteFill, { backgroundColor: look.veil }]} />}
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
              !isLight && face.font && { fontFamily: face.font },
            ]}
          >
            {label}
          </SectionText>
        </View>
      </View>
    </Pressable>
  );
}

/**
 * The border of `face` adds a hairline above and below, which is why the content's least height is
 * smaller by two of them.
 */
const styles = StyleSheet.create({
  button: { width: '100%' },
  pressed: { transform: [{ translateY: 1 }] },
  disabled: { opacity: 0.55 },
  face: { overflow: 'hidden', borderWidth: StyleSheet.hairlineWidth },
  content: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 7,
    paddingHorizontal: 12,
    paddingVertical: 5,
  },
  label: { flexShrink: 1, textAlign: 'center' },
});
