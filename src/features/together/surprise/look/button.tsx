import { Pressable, type PressableProps, StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { RolesArt, RolesSurface } from './pictures';
import { type RolesSkin, useRolesSkin } from './skin';
import { type SurfaceKind, surfaceArt } from './surfaces';

export type RolesButtonProps = Pick<PressableProps, 'onPress' | 'onPressIn' | 'onLongPress' | 'delayLongPress'> & {
  label: string;
  /** Read out, other than `label`. */
  accessibilityLabel?: string;
  /** Read out after it: to which of several things it belongs. */
  hint?: string;
  disabled?: boolean;
  secondary?: boolean;
  compact?: boolean;
  /** “mini” stands in the row of a task, “next” leads to the next page, “soft” adds something. */
  variant?: 'link' | 'mini' | 'next' | 'soft';
  /** Of the first page, where there is a picture for it. */
  isFirst?: boolean;
  id?: string;
};

/** The smallest that a finger finds. */
const TOUCH = 44;

export function RolesButton(props: RolesButtonProps) {
  const { label, accessibilityLabel = label, disabled = false, secondary = false, compact = false } = props;
  const { variant, isFirst = false, id, onPress, onPressIn, onLongPress, delayLongPress } = props;
  const skin = useRolesSkin();
  const { id: look, px, paper, line, accent, on, ink, chosen } = skin;
  const isLink = variant === 'link';
  const isMini = variant === 'mini';
  const isWorkshop = look === 'workshop';
  const kind = surfaceKind(props, isWorkshop);
  const hasSurface = !!kind && !!surfaceArt(look, kind);
  const isFramed = secondary && !hasSurface && !isLink;
  const hasPicture = isWorkshop && isFirst;
  const isNext = isWorkshop && variant === 'next';
  const isDark = isMini && !secondary && (look === 'garden' || look === 'theatre');
  const color = isDark ? '#fff8e9' : isMini || secondary || isLink ? ink : on;
  return (
    <Pressable
      testID={id}
      accessibilityRole="button"
      accessibilityLabel={accessibilityLabel}
      {...hintProps(props.hint)}
      disabled={disabled}
      hitSlop={compact ? 4 : undefined}
      onPress={onPress}
      onPressIn={onPressIn}
      onLongPress={onLongPress}
      delayLongPress={delayLongPress}
      style={({ pressed }) => [
        styles.button,
        sizeOf(props, skin),
        { borderRadius: px(look === 'print' ? 16 : 14) },
        isFramed && { borderWidth: 1, borderColor: look === 'print' ? accent : line, backgroundColor: paper },
        isNext && styles.row,
        pressed && styles.pressed,
        disabled && styles.faded,
      ]}
    >
      {hasPicture ? (
        <RolesArt
          folder="roles-surfaces"
          kind="audience-cta"
          width={272}
          height={104}
          resizeMode="stretch"
          style={[styles.placed, { left: -px(8), top: -px(6.5) }]}
        />
      ) : (
        hasSurface && (
          <>
            {(!isMini || isDark) && (
              <View
                style={[
                  styles.placed,
                  { top: px(8), bottom: px(8), left: px(9), right: px(9), borderRadius: px(12) },
                  { backgroundColor: isDark ? chosen : secondary ? paper : accent },
                ]}
              />
            )}
            <RolesSurface kind={kind} />
          </>
        )
      )}
      <SectionText
        matchIos
        style={[
          styles.label,
          {
            color,
            fontFamily: isWorkshop && !isNext ? 'serif' : 'sans-serif',
            fontSize: px(compact || isLink ? 15 : isWorkshop && !isNext ? 23 : 20),
            fontWeight: look === 'garden' ? '500' : '700',
          },
        ]}
      >
        {label}
      </SectionText>
      {isNext && (
        <Svg
          width={px(22)}
          height={px(20)}
          viewBox="0 0 22 20"
          aria-hidden
          style={[styles.arrow, { marginLeft: px(10) }]}
        >
          <Path
            d="M2 10h16M12 3l7 7-7 7"
            fill="none"
            stroke={on}
            strokeWidth={2.2}
            strokeLinecap="round"
            strokeLinejoin="round"
          />
        </Svg>
      )}
    </Pressable>
  );
}

function surfaceKind({ variant, secondary }: RolesButtonProps, isWorkshop: boolean): SurfaceKind | undefined {
  if (variant === 'link') return undefined;
  if (variant === 'soft') return 'soft';
  if (variant === 'mini') return secondary ? 'mineTag' : 'take';
  if (!secondary) return 'cta';
  return isWorkshop ? 'secondary' : undefined;
}

function sizeOf({ variant, compact, isFirst }: RolesButtonProps, { id, px }: RolesSkin) {
  const isWorkshop = id === 'workshop';
  const isMini = variant === 'mini';
  const padding = {
    paddingVertical: px(compact ? 4 : 8),
    // The theatre has lamps in the corners of its buttons.
    paddingHorizontal: px(isMini ? 10 : compact && id !== 'theatre' ? 11 : 17),
  };
  if (variant === 'link') return { ...padding, minHeight: TOUCH, alignSelf: compact ? 'center' : 'stretch' } as const;
  if (compact) {
    const minWidth = isMini ? (isWorkshop ? 99 : id === 'garden' ? 90 : 84) : isWorkshop ? 76 : 62;
    const minHeight = Math.max(36, px(isMini ? (isWorkshop ? 45 : 40) : 36));
    return { ...padding, minHeight, minWidth: px(minWidth), alignSelf: 'center' } as const;
  }
  if (!isWorkshop) return { ...padding, minHeight: px(id === 'theatre' ? 61 : 51), alignSelf: 'stretch' } as const;
  if (variant !== 'next') return { ...padding, minHeight: px(67), width: '88%', alignSelf: 'center' } as const;
  const place = isFirst ? { width: px(254), marginRight: px(17) } : ({ width: '68%', marginRight: px(25) } as const);
  return { ...padding, ...place, minHeight: px(74), alignSelf: 'flex-end' } as const;
}

const styles = StyleSheet.create({
  button: { alignItems: 'center', justifyContent: 'center' },
  row: { flexDirection: 'row' },
  placed: { position: 'absolute' },
  label: { textAlign: 'center' },
  // Else a browser draws the surface over it.
  arrow: { position: 'relative' },
  pressed: { opacity: 0.86, transform: [{ scale: 0.986 }] },
  faded: { opacity: 0.57 },
});
