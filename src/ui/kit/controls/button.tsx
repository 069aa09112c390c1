/*
 * Draws the app's button and plays a click before its action. `Button` joins sound and action into
 * one handler and passes the rest on to `DrawnButton`, which builds the look from the flags, the
 * theme and `LowButtons`. The sound is a variable of the module, shared by all buttons and silent
 * until `provideButtonSound` is called.
 */
import { createContext, type ReactNode, useContext } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { memo } from '../../theme/look';
import { themePreference } from '../../theme/theme-preference';
import { colors, themedStyles } from '../../theme/themed-styles';
import { useSteadyHandler } from '../hooks/steady-handler';
import { Icon, type IconName } from '../icons/icon';
import { g } from '../pages/page-styles';
import { registrationAppearance } from '../pages/registration-appearance';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { TouchReach } from './touch-reach';

type ButtonProps = {
  children?: ReactNode;
  onPress: () => void;
  secondary?: boolean;
  danger?: boolean;
  /**
   * Lays a soft surface behind the same error ink that `danger` gives the text.
   */
  softDanger?: boolean;
  /**
   * Adds a border and a shadow, and fades less than the others.
   */
  prominent?: boolean;
  compact?: boolean;
  disabled?: boolean;
  /** As on the pages of the registration. */
  registration?: boolean;
  /** Read out in place of the children; needed where they are no text. */
  label?: string;
  /**
   * Stands before the text, which then may shrink so that a long one stays within the row.
   */
  icon?: IconName;
};

/** Set by the pages on which people connect: there is little room there, and buttons are lower. */
export const LowButtons = createContext(false);

const LOW_HEIGHT = uiSize(36);
/** The least that a finger hits well. */
const TOUCH_HEIGHT = 44;
/**
 * What a low button lacks above and below. If `uiSize(36)` is 36, that is (44 - 36) / 2 = 4 on
 * each side; from 44 on it is 0, never negative.
 */
const lowReach = Math.max(0, (TOUCH_HEIGHT - LOW_HEIGHT) / 2);

let click = () => {};

/** Called at each press. The first page comes without sounds: the whole app brings them. */
export function provideButtonSound(sound: () => void): void {
  // Replaces the sound before it; there is one at a time.
  click = sound;
}

/** The button of all pages, with its click. */
export function Button({ onPress, ...look }: ButtonProps) {
  // `click` is looked up at the press, so buttons drawn before the sound arrived have it too. The
  // handler has to stay the same between renders, or `DrawnButton` would get a changed prop each
  // time and `memo` would spare nothing.
  const press = useSteadyHandler(() => {
    click();
    onPress();
  });
  return <DrawnButton {...look} onPress={press} />;
}

const DrawnButton = memo(function DrawnButton(props: ButtonProps) {
  const { children, onPress, secondary, danger, softDanger, prominent, compact, disabled = false } = props;
  const { registration, icon } = props;
  const theme = themePreference();
  const isLow = useContext(LowButtons);
  // Later entries win over earlier ones, so the order matters: a button both compact and low gets
  // the low height, and `danger` can override what `secondary` sets.
  const box = [
    g.button,
    compact && looks.compact,
    prominent && looks.prominent,
    secondary && (theme === 'gray-blue' ? looks.secondaryGrayBlue : g.secondary),
    danger && g.danger,
    softDanger && looks.softDanger,
    registration && registrationLooks.button,
    registration && secondary && registrationLooks.secondary,
    isLow && looks.low,
  ];
  // One fading serves for pressed and disabled alike: 0.7 for a prominent button, 0.5 for others.
  const faded = prominent ? styles.fadedProminent : styles.faded;
  // Here too the later colour wins: a secondary button that is also dangerous has error ink, not
  // blue.
  const text = (
    <SectionText
      style={[
        g.buttonText,
        secondary && looks.secondaryText,
        (danger || softDanger) && looks.dangerText,
        registration && registrationLooks.buttonText,
        registration && secondary && looks.registrationSecondaryText,
        icon && styles.besideIcon,
      ]}
    >
      {children}
    </SectionText>
  );
  // Only a child that is a single string names the button by itself; text mixed with values
  // arrives as a list and needs `label`. The system's own sound is off because `click` takes its
  // place. While disabled, `Pressable` doesn't call the handler, so there is no click either.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={props.label ?? (typeof children === 'string' ? children : undefined)}
      android_disableSound
      disabled={disabled}
      hitSlop={isLow ? { top: lowReach, bottom: lowReach } : undefined}
      onPress={onPress}
      style={({ pressed }) => [box, (pressed || disabled) && faded]}
    >
      {isLow && <TouchReach reach={lowReach} />}
      {icon ? (
        <View style={styles.withIcon}>
          <View style={styles.icon}>
            <Icon name={icon} size={18} color={secondary ? colors.blue : colors.onAccent} />
          </View>
          {text}
        </View>
      ) : (
        text
      )}
    </Pressable>
  );
});

const registrationLooks = themedStyles(() => registrationAppearance(uiSize, colors));

/**
 * The colours are read inside the function, not when the module loads, so that they can follow the
 * theme.
 */
const looks = themedStyles(() => ({
  compact: { minHeight: uiSize(44), paddingVertical: uiSize(10) },
  prominent: {
    borderWidth: uiSize(1),
    borderColor: colors.blue,
    elevation: 3,
    shadowColor: colors.blue,
    shadowOpacity: 0.2,
    shadowRadius: 6,
    shadowOffset: { width: 0, height: 2 },
  },
  // The light accent of this theme hardly stands out from its background.
  secondaryGrayBlue: { backgroundColor: '#d8eaf7' },
  softDanger: { backgroundColor: colors.softErrorSurface },
  low: { minHeight: LOW_HEIGHT, paddingVertical: uiSize(5), borderRadius: uiSize(12) },
  secondaryText: { color: colors.blue },
  dangerText: { color: colors.errorInk },
  registrationSecondaryText: { color: colors.ink },
}));

/**
 * Nothing here depends on the theme, so these are made just once.
 */
const styles = StyleSheet.create({
  faded: { opacity: 0.5 },
  fadedProminent: { opacity: 0.7 },
  withIcon: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  icon: { opacity: 0.75 },
  besideIcon: { flexShrink: 1 },
});
