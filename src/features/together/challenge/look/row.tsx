import type { ReactNode } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { useLanguage } from '@/core/i18n/use-language';
import { Icon } from '@/ui/kit/icons/icon';
import { choiceProps } from '@/ui/kit/pages/choice-props';
import type { Surface } from '../../frame/looks/challenge-dress';
import { challengeArt, useChallengeLook, useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';
import { Words } from './words';

type RowProps = {
  id: string;
  title: string;
  subtitle?: string | undefined;
  leading?: ReactNode;
  /** Without it a row that can be pressed says so by itself. */
  trailing?: ReactNode;
  children?: ReactNode;
  surface?: Surface;
  /** The words stand below what leads. */
  isStacked?: boolean;
  /** One choice among several, or a box to tick. */
  choice?: 'radio' | 'checkbox';
  isSelected?: boolean;
  disabled?: boolean;
  /** Without it the row only says something. */
  onPress?: (() => void) | undefined;
};

export function ChallengeRow(props: RowProps) {
  const { id, title, subtitle, leading, trailing, children, surface = 'row', isStacked } = props;
  const { choice, isSelected = false, disabled, onPress } = props;
  useLanguage();
  const { accent, muted } = useChallengeLook();
  const unit = useUnits();
  return (
    <Pressable
      accessibilityRole={onPress && 'button'}
      accessibilityState={{ disabled: !!disabled }}
      {...(choice && choiceProps(choice, isSelected))}
      testID={id}
      disabled={disabled || !onPress}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        { minHeight: Math.max(44, unit(29)), gap: unit(5), paddingHorizontal: unit(7), paddingVertical: unit(3) },
        isStacked && styles.stacked,
        pressed && styles.pressed,
        disabled && !isSelected && styles.disabled,
      ]}
    >
      <ChallengeSurface kind={isSelected ? 'selected' : surface} />
      {leading}
      <View style={[!isStacked && styles.words, { gap: unit(1.6) }]}>
        <Words size={8.8} style={{ fontWeight: '600' }}>
          {title}
        </Words>
        {!!subtitle && (
          <Words size={7.5} colour={muted}>
            {subtitle}
          </Words>
        )}
        {children}
      </View>
      {trailing ??
        (choice
          ? isSelected && <Icon name="check" size={20} color={accent} />
          : onPress && <Icon name="chevron" size={18} color={muted} />)}
    </Pressable>
  );
}

type SetupIconProps = { part: 'file' | 'members' | 'ordered' | 'free' } | { isChosen: boolean };

/** A thing of the look beside the rows of a new challenge. */
export function SetupIcon(props: SetupIconProps) {
  const { id } = useChallengeLook();
  const unit = useUnits();
  const name = 'part' in props ? `${props.part}-icon` : `choice-${props.isChosen ? 'yes' : 'no'}`;
  return (
    <Image
      aria-hidden
      source={challengeArt(`surfaces/${id}-config-${name}`)}
      resizeMode="contain"
      fadeDuration={0}
      style={{ width: unit(20), height: unit(18) }}
    />
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  stacked: { flexDirection: 'column', justifyContent: 'center' },
  words: { flex: 1, minWidth: 0 },
  pressed: { opacity: 0.86 },
  disabled: { opacity: 0.62 },
});
