/*
 * Draws one button in several looks: plain, roomy or warm, and as an action or as one choice among
 * several. `plainColours` picks the colours for the state, and the box and text styles are built
 * from them. In the warm frame `warmBox` is laid over that box and replaces its height and
 * colours. Whether `selected` is given at all, not its value, decides between a radio choice and a
 * button.
 */
import type { ReactNode } from 'react';
import { Pressable, type TextStyle, useWindowDimensions, type ViewStyle } from 'react-native';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { TouchReach } from '@/ui/kit/controls/touch-reach';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { contactEntryStyles, useContactEntryTheme } from './entry-look';

type InvitationButtonProps = {
  children?: ReactNode;
  onPress: () => void;
  secondary?: boolean;
  disabled?: boolean;
  danger?: boolean;
  /** Read out in place of the children. */
  label?: string;
  /** Given, also as false, the button is one choice among several. */
  selected?: boolean;
  textAlign?: TextStyle['textAlign'];
  /** Larger, and as high as its label needs. */
  roomy?: boolean;
  strongSecondary?: boolean;
  /** As in the warm frame: lower, and of one size whatever the system's font setting says. */
  warm?: boolean;
};

/** The least that a finger hits well. */
const TOUCH_HEIGHT = 44;
const WARM_HEIGHT = uiSize(36);
/**
 * What the warm button lacks in height is added to its touch area, half above and half below: a
 * height of 36 gives 4 on each side. Never negative, for scales at which the button is taller than
 * 44.
 */
const warmReach = Math.max(0, (TOUCH_HEIGHT - WARM_HEIGHT) / 2);

/** The button of the pages on which people invite each other. */
export function InvitationButton(props: InvitationButtonProps) {
  const { children, onPress, disabled = false, selected, textAlign = 'center', warm = false } = props;
  useContactEntryTheme();
  const { fontScale } = useWindowDimensions();
  const isChoice = selected !== undefined;
  // Warm wins over roomy when both are given.
  const isRoomy = Boolean(props.roomy) && !warm;
  // Grows with the system's font setting so that the label still fits, but doesn't shrink with it:
  // a font scale of 1.5 gives one and a half times the height, 0.8 the plain one.
  const height = uiSize(isRoomy ? 46 : 44) * Math.max(1, fontScale);
  const [background, ink] = plainColours(props);
  const box: ViewStyle = {
    width: '100%',
    justifyContent: 'center',
    paddingHorizontal: uiSize(12),
    borderRadius: uiSize(14),
    backgroundColor: background,
    ...(isRoomy ? { minHeight: height, paddingVertical: uiSize(8) } : { height }),
    ...(isChoice && { borderWidth: 1, borderColor: selected ? colors.blue : colors.line }),
  };
  const text: TextStyle = {
    fontSize: uiSize(isRoomy ? 16 : 14),
    lineHeight: uiSize(isRoomy ? 21 : 18),
    fontWeight: '600',
    textAlign,
    color: warm ? (isChoice || props.secondary ? colors.ink : colors.onAccent) : ink,
  };
  return (
    <Pressable
      {...(isChoice ? choiceProps('radio', selected) : { accessibilityRole: 'button' })}
      accessibilityLabel={props.label ?? (typeof children === 'string' ? children : undefined)}
      disabled={disabled}
      hitSlop={warm ? { top: warmReach, bottom: warmReach } : undefined}
      onPress={onPress}
      style={({ pressed }) => [box, warm && warmBox(props), (pressed || disabled) && { opacity: 0.5 }]}
    >
      {warm && <TouchReach reach={warmReach} />}
      <SectionText matchIos={warm} style={text}>
        {children}
      </SectionText>
    </Pressable>
  );
}

function plainColours({
  selected,
  danger,
  secondary,
  strongSecondary,
}: InvitationButtonProps): [background: string, ink: string] {
  // The order is the precedence: a choice ignores `danger` and `secondary`, and `danger` ignores
  // `secondary`. An unselected choice, `false`, still ends here and not among the actions.
  if (selected !== undefined) return selected ? [colors.blueLight, colors.blue] : [colors.surface, colors.text];
  if (danger) return [colors.errorSurface, colors.errorInk];
  // With `strongSecondary` a secondary button falls through to the colours of a primary one.
  if (secondary && !strongSecondary) return [colors.blueLight, colors.blue];
  return [colors.blue, colors.onAccent];
}

function warmBox({ secondary, selected }: InvitationButtonProps): ViewStyle {
  // Two properties for one effect: iOS draws the shadow by its opacity, Android by elevation.
  const flat = { shadowOpacity: 0, elevation: 0 };
  // The automatic height must undo the fixed one of the box below it, or a label of several lines
  // would be cut off at that height.
  const look: ViewStyle = {
    ...contactEntryStyles.button,
    height: 'auto',
    minHeight: WARM_HEIGHT,
    paddingVertical: uiSize(5),
  };
  if (selected !== undefined) {
    return {
      ...look,
      ...flat,
      width: '100%',
      maxWidth: '100%',
      backgroundColor: selected ? colors.blueLight : colors.surface,
      borderColor: selected ? colors.blue : colors.line,
    };
  }
  return secondary ? { ...look, ...flat, backgroundColor: colors.blueLight, borderColor: colors.line } : look;
}
