/*
 * Draws one action of a challenge page as a pressable row on the drawn plate of the current look.
 * The look gives the inks, the label size and the marks, the scene around it gives the height, and
 * lengths pass through unit, so they grow with the width of the page. Mark, icon and label share
 * one colour, picked by primary.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import type { IconName } from '@/ui/kit/icons/icon';
import { useChallengeLook, usePlace, useUnits } from './challenge-look';
import { Glyph } from './glyph';
import { ChallengeSurface } from './surface';
import { Words } from './words';

export type ChallengeAction = {
  /**
   * Also the key into the marks of the look, and the test id, so a renamed action loses its mark.
   */
  id: string;
  /** Translated. */
  label: string;
  onPress: () => void;
  /** What the page is for. */
  primary?: boolean;
  disabled?: boolean;
  /** It shares a row with others. */
  isShared?: boolean;
  /** It doesn't stand at the end of a page, and is lower. */
  isSmall?: boolean;
  icon?: IconName;
  /** Nothing leaves with it yet: it lacks the mark that the look has for that. */
  isUnmarked?: boolean;
};

/**
 * In units of the page, for a scene whose place names no button height.
 */
const USUAL_HEIGHT = 26;

export function ChallengeButton(action: ChallengeAction) {
  const { id, label, onPress, primary = false, disabled = false, isShared, isSmall, icon, isUnmarked } = action;
  const { ink, primaryInk, primaryGround, label: size, marks } = useChallengeLook();
  const { button: height = USUAL_HEIGHT } = usePlace();
  const unit = useUnits();
  const colour = primary ? primaryInk : ink;
  const mark = isUnmarked ? undefined : marks?.[id];
  // Built once, because isFirst decides further down on which side of the label it goes. An id
  // without a mark leaves this undefined, and then neither side draws anything.
  const drawn =
    mark &&
    (mark.icon === 'arrow' ? (
      <Words aria-hidden size={size} colour={colour}>
        →
      </Words>
    ) : (
      <Glyph name={mark.icon} size={9} colour={colour} />
    ));
  // The floor of 44 isn't scaled. On a page 380 wide a unit is 2, so a usual button is at least
  // (26 + 2.3) * 2 = 56.6 high, while a small one starts from 44.
  return (
    <Pressable
      testID={id}
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        {
          minHeight: Math.max(44, isSmall ? 0 : unit(height + 2.3)),
          gap: unit(3),
          paddingHorizontal: unit(6),
          paddingVertical: unit(isSmall ? 2 : 4),
        },
        isShared && styles.shared,
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      {primary && <View style={[styles.ground, { backgroundColor: primaryGround }]} />}
      <ChallengeSurface kind={primary ? 'primary' : 'secondary'} />
      {mark?.isFirst && drawn}
      {icon && <Glyph name={icon} size={9} colour={colour} />}
      <Words size={isSmall ? 8.8 : size} centred colour={colour} style={{ flexShrink: 1, fontWeight: '600' }}>
        {label}
      </Words>
      {!mark?.isFirst && drawn}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center' },
  shared: { flex: 1 },
  ground: { position: 'absolute', zIndex: -1, top: 4, right: 4, bottom: 4, left: 4, borderRadius: 8 },
  pressed: { opacity: 0.86 },
  disabled: { opacity: 0.62 },
});
