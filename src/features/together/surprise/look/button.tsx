/*
 * Draws a button whose appearance depends on its kind and on the current look. The kind selects a
 * surface, the colours and one of two size functions; the look supplies the measures and says
 * which surfaces have a drawing. The layers are laid from back to front: a ground, the drawing
 * over it, then the label and perhaps an arrow. Where there is no drawing, a border on plain paper
 * takes its place, except for links, which stay bare.
 */
import { Pressable, type PressableProps, StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { SectionText } from '@/ui/kit/text/section-text';
import type { RoleButton, RoleSurface } from '../../frame/looks/role-dress';
import { RolesArt, RolesSurface } from './pictures';
import { type RolesLook, useRolesLook } from './roles-look';

type RolesButtonProps = Pick<PressableProps, 'onPress' | 'onPressIn' | 'onLongPress' | 'delayLongPress'> & {
  label: string;
  /** Read out, other than `label`. */
  accessibilityLabel?: string;
  /** Read out after it: to which of several things it belongs. */
  hint?: string;
  disabled?: boolean;
  kind?: RoleButton;
  isSmall?: boolean;
  /** Of the first page, where there may be a picture for it. */
  isFirst?: boolean;
  id?: string;
};

/** The smallest that a finger finds. */
const TOUCH = 44;

/** What lies under each, if the look has that. */
const surfaceOf: { readonly [kind in RoleButton]?: RoleSurface } = {
  main: 'cta',
  next: 'cta',
  secondary: 'secondary',
  soft: 'soft',
  take: 'take',
  mine: 'mineTag',
};

export function RolesButton(props: RolesButtonProps) {
  const { label, accessibilityLabel = label, hint, disabled = false, kind = 'main', isFirst = false, id } = props;
  const { onPress, onPressIn, onLongPress, delayLongPress } = props;
  // These three kinds are small whatever the caller passes. `smallSize` has the measures for them,
  // and `largeSize` knows nothing of them.
  const isSmall = props.isSmall || kind === 'link' || kind === 'take' || kind === 'mine';
  const look = useRolesLook();
  const { px, paper, line, on, surfaces, button } = look;
  const surface = surfaceOf[kind];
  // False in two cases: the kind has no surface at all, like a link, or the look has no drawing
  // for it.
  const hasSurface = !!surface && !!surfaces[surface];
  // Set only for this kind, and only in a look that describes it. Otherwise the button is drawn
  // like another large one, without the arrow and the picture of the first page.
  const next = kind === 'next' ? button.next : undefined;
  const { ink, ground } = coloursOf(kind, look);
  // Later styles win over earlier ones, so the size comes after the common shape, and the fading
  // of a disabled button comes last.
  return (
    <Pressable
      testID={id}
      accessibilityRole="button"
      accessibilityLabel={accessibilityLabel}
      {...hintProps(hint)}
      disabled={disabled}
      hitSlop={isSmall ? 4 : undefined}
      onPress={onPress}
      onPressIn={onPressIn}
      onLongPress={onLongPress}
      delayLongPress={delayLongPress}
      style={({ pressed }) => [
        styles.button,
        { borderRadius: px(button.radius) },
        isSmall ? smallSize(kind, look) : largeSize(look, next, isFirst),
        !hasSurface && kind !== 'link' && { borderWidth: 1, borderColor: button.frame ?? line, backgroundColor: paper },
        pressed && styles.pressed,
        disabled && styles.faded,
      ]}
    >
      {next && isFirst ? (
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
            {ground && (
              <View
                style={[
                  styles.placed,
                  { top: px(8), bottom: px(8), left: px(9), right: px(9), borderRadius: px(12) },
                  { backgroundColor: ground },
                ]}
              />
            )}
            <RolesSurface kind={surface} />
          </>
        )
      )}
      <SectionText
        matchIos
        style={[
          styles.label,
          {
            color: ink,
            fontFamily: next ? 'sans-serif' : button.font,
            fontSize: px(isSmall ? 15 : next ? 20 : button.size),
            fontWeight: button.weight,
          },
        ]}
      >
        {label}
      </SectionText>
      {next && (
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

/** The ground is what the words stand on as long as the drawing isn't there. */
function coloursOf(kind: RoleButton, { ink, on, accent, paper, chosen, button }: RolesLook) {
  // These two have the accent under them, so their words take the colour meant to stand on it.
  if (kind === 'main' || kind === 'next') return { ink: on, ground: accent };
  if (kind === 'take' && button.take.isLight) return { ink: '#fff8e9', ground: chosen };
  // For a link, and for the kinds that bring no ground of their own, undefined leaves that layer
  // out altogether.
  return { ink, ground: kind === 'secondary' || kind === 'soft' ? paper : undefined };
}

/**
 * Sizes for the kinds that don't fill a row. The lower limit of 36 isn't scaled, so a look with a
 * small scale can't go below it; together with the `hitSlop` of 4 above and below, the area to
 * press is still 36 + 8 = 44 high.
 */
function smallSize(kind: RoleButton, { px, button: { small, take } }: RolesLook) {
  const place = { alignSelf: 'center', paddingVertical: px(4) } as const;
  if (kind === 'take' || kind === 'mine') {
    const size = { minWidth: px(take.width), minHeight: Math.max(36, px(take.height)) };
    return { ...place, ...size, paddingHorizontal: px(10) };
  }
  // A link has no visible edge, so it gets the full height for a finger at once, and no least
  // width.
  const size = kind === 'link' ? { minHeight: TOUCH } : { minWidth: px(small.width), minHeight: Math.max(36, px(36)) };
  return { ...place, ...size, paddingHorizontal: px(small.side) };
}

function largeSize({ px, button }: RolesLook, next: RolesLook['button']['next'], isFirst: boolean) {
  const padding = { paddingVertical: px(8), paddingHorizontal: px(17) };
  // Without a width in the look the button stretches across its parent. With one it is centred,
  // and the width is used as it stands, not scaled.
  if (!next) {
    const { height, width } = button;
    return { ...padding, minHeight: px(height), width, alignSelf: width ? 'center' : 'stretch' } as const;
  }
  // On the first page the width comes from `next.first` and is scaled here. Elsewhere `next.width`
  // goes into the style unchanged, so it has to be a value that a style accepts.
  const { width, right } = isFirst ? { ...next.first, width: px(next.first.width) } : next;
  // The row puts the arrow beside the label, where a button would otherwise stack them.
  const place = { flexDirection: 'row', alignSelf: 'flex-end', marginRight: px(right) } as const;
  return { ...padding, ...place, minHeight: px(next.height), width };
}

/**
 * `placed` takes the ground and the picture out of the layout, so that they don't push the label
 * aside.
 */
const styles = StyleSheet.create({
  button: { alignItems: 'center', justifyContent: 'center' },
  placed: { position: 'absolute' },
  label: { textAlign: 'center' },
  // Else a browser draws the surface over it.
  arrow: { position: 'relative' },
  pressed: { opacity: 0.86, transform: [{ scale: 0.986 }] },
  faded: { opacity: 0.57 },
});
