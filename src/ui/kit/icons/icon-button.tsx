import type { ComponentPropsWithRef } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { colors } from '../../theme/themed-styles';
import { PlainPress } from '../light/plain-press';
import { Icon, type IconName } from './icon';

type IconButtonProps = Omit<ComponentPropsWithRef<typeof Pressable>, 'children'> & {
  icon: IconName;
  /** As of an `Icon`. */
  size?: number;
  color?: string;
  filled?: boolean;
  /** Read out, and translated. */
  label: string;
};

/** A button that shows only an icon, in a square that a finger hits well. */
export function IconButton({ icon, size, color, filled, label, style, ...rest }: IconButtonProps) {
  const button = {
    accessibilityRole: 'button',
    accessibilityLabel: label,
    ...rest,
    children: <Icon name={icon} size={size} color={color} filled={filled} />,
  } as const;
  if (typeof style === 'function') return <Pressable {...button} style={state => [styles.target, style(state)]} />;
  return <PlainPress {...button} style={[styles.target, style]} />;
}

/** The cross that closes, ends or takes away something. */
export function CloseButton(props: Omit<IconButtonProps, 'icon'>) {
  return <IconButton size={20} color={colors.muted} {...props} icon="close" />;
}

const styles = StyleSheet.create({ target: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' } });
