/*
 * Supplies the buttons, choices, marks, panels and photo mounts of these pages, coloured and
 * shaped by the current look. Each component reads the look itself through `usePhotoPointLook`, so
 * callers pass only content and state. Those that can be pressed are built on `PhotoPointButton`,
 * which carries the accessibility props and fades when disabled. Pictures and textures are placed
 * before the content, so that the content is drawn over them.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from './appearance';
import { StretchedArt } from './art';
import { PhotoPointButton, type PhotoPointButtonProps } from './button';
import { PhotoPointIcon, type PhotoPointIconName } from './icon';
import { PhotoPointTexture } from './texture';

type PhotoPointActionProps = Pick<PhotoPointButtonProps, 'id' | 'label' | 'disabled' | 'style'> & {
  /**
   * Takes the place of `onPress`, which is not among the props picked above.
   */
  run: () => void;
  /** What most people want to do next. */
  primary?: boolean;
  /** Drawn with a line in the colour of the look. */
  outline?: boolean;
  icon?: PhotoPointIconName | undefined;
};

/**
 * What remains in `rest` is the id, the label and the disabled state. The label serves twice: the
 * button announces it, and it is drawn as text.
 */
export function PhotoPointAction({
  run,
  primary = false,
  outline = false,
  icon,
  style,
  ...rest
}: PhotoPointActionProps) {
  const { button, titleFont, ...look } = usePhotoPointLook();
  // `primary` wins over `outline` when both are set, here and in the colours below. Keep the two
  // in the same order, or the text may get a colour meant for another ground.
  const color = primary ? look.onAccent : outline ? look.accent : look.ink;
  const colors = primary
    ? { backgroundColor: look.primary, borderColor: button.line }
    : { backgroundColor: outline ? look.selected : look.paper, borderColor: outline ? look.accent : look.line };
  // The caller's style comes last and can override the look. Since a style is always passed, the
  // button's own minimum size does not apply, and `styles.action` has to set a height.
  return (
    <PhotoPointButton
      {...rest}
      onPress={run}
      style={[
        styles.action,
        colors,
        { borderRadius: uiSize(button.corner), boxShadow: `0 3px 5px ${look.shadow}` },
        style,
      ]}
    >
      <PhotoPointTexture kind={primary ? 'accent' : 'paper'} opacity={primary ? 1 : 0.36} />
      {icon && <PhotoPointIcon name={icon} size={21} color={primary ? look.onAccent : look.accent} />}
      <SectionText style={[styles.label, { color, fontFamily: titleFont, fontWeight: button.weight }]}>
        {rest.label}
      </SectionText>
    </PhotoPointButton>
  );
}

type PhotoPointChoiceProps = {
  id: string;
  label: string;
  /**
   * Only drawn: the accessibility label of the button is `label` alone.
   */
  hint: string;
  icon: PhotoPointIconName;
  run: () => void;
  disabled?: boolean;
  selected?: boolean;
  /** A ring says whether it is taken. */
  hasRing?: boolean | undefined;
};

/** One thing to choose, with a word about it: in each look as its own material has it. */
export function PhotoPointChoice({
  id,
  label,
  hint,
  icon,
  run,
  disabled,
  selected = false,
  hasRing,
}: PhotoPointChoiceProps) {
  // `selected` is whether this choice is taken, while `look.selected` is a colour. Keeping the
  // rest of the look under `look` stops the two names from clashing.
  const { choice, ink, muted, titleFont, ...look } = usePhotoPointLook();
  // With art, a picture for each state takes the place of ground and shadow. The border is then
  // transparent when not selected, and not absent, so its width stays the same and the content
  // does not shift.
  const { art } = choice;
  // The mark at the end depends on the look. With rings there is a ring in both states, filled
  // when selected, and the button acts as a radio button. Without them a selected choice has a
  // tick and any other a chevron.
  return (
    <PhotoPointButton
      id={id}
      label={label}
      onPress={run}
      disabled={disabled}
      isSelected={selected}
      choice={hasRing ? 'radio' : undefined}
      style={[
        styles.choice,
        { minHeight: uiSize(choice.height), borderRadius: uiSize(choice.corner) },
        art
          ? { borderColor: selected ? choice.line : 'transparent' }
          : {
              backgroundColor: selected ? look.selected : look.paper,
              borderColor: selected ? choice.line : look.line,
              boxShadow: `0 3px 5px ${look.shadow}`,
            },
      ]}
    >
      {art && <StretchedArt name={selected ? art.chosen : art.usual} />}
      <View style={styles.icon}>
        <PhotoPointIcon name={icon} size={32} color={ink} />
      </View>
      <View style={styles.words}>
        <SectionText style={[styles.name, { color: ink, fontFamily: titleFont }]}>{label}</SectionText>
        <SectionText style={[styles.hint, { color: muted }]}>{hint}</SectionText>
      </View>
      {hasRing ? (
        <Ring isOn={selected} />
      ) : selected ? (
        <Tick />
      ) : (
        <PhotoPointIcon name="chevron" size={16} color={ink} />
      )}
    </PhotoPointButton>
  );
}

/** Whether one choice among several is taken. */
function Ring({ isOn }: { isOn: boolean }) {
  // The ring keeps its size in both states; only its colour and the dot change, so taking a choice
  // moves nothing.
  const { accent, muted } = usePhotoPointLook();
  return (
    <View style={[styles.ring, { borderColor: isOn ? accent : muted }]}>
      {isOn && <View style={[styles.dot, { backgroundColor: accent }]} />}
    </View>
  );
}

export function Tick() {
  // Uses the ring's own style, so a tick takes as much room as a ring.
  const { accent, onAccent } = usePhotoPointLook();
  return (
    <View style={[styles.ring, { backgroundColor: accent, borderColor: accent }]}>
      <SectionText matchIos style={[styles.tick, { color: onAccent }]}>
        ✓
      </SectionText>
    </View>
  );
}

type BoxProps = { id?: string; style?: StyleProp<ViewStyle>; children?: ReactNode };

/** A card on the page. */
export function PhotoPointPanel({ id, style, children }: BoxProps) {
  const { line, corner, paper, shadow } = usePhotoPointLook();
  // These go between the fixed panel style and the caller's, so a caller can replace any of them,
  // or the padding, as the lobby does for sheets.
  const colors = {
    borderColor: line,
    borderRadius: uiSize(corner),
    backgroundColor: paper,
    boxShadow: `0 2px 5px ${shadow}`,
  };
  // The texture comes before the children so that it lies beneath them, and the panel cuts off
  // what reaches past its round corners.
  return (
    <View testID={id} style={[styles.panel, colors, style]}>
      <PhotoPointTexture kind="paper" opacity={0.3} />
      {children}
    </View>
  );
}

/** How far the mount of a photo reaches around it. */
export const MOUNT_EDGE = uiSize(10);

/** What a photo is mounted on, in some looks. */
export function PhotoPointFrame({ style, children }: BoxProps) {
  // This `id` is that of the look, and names the picture of the edge.
  const {
    id,
    photo: { mount },
  } = usePhotoPointLook();
  // Without a mount the photo gets no border, padding or texture, only the style passed in.
  if (!mount) return <View style={style}>{children}</View>;
  // One picture serves both edges: the lower one is the same, turned by 180 degrees. The children
  // come last and so lie over both.
  return (
    <View style={[styles.mount, { borderColor: mount.line, backgroundColor: mount.ground }, style]}>
      <PhotoPointTexture kind="paper" />
      <View style={[styles.edge, { top: 0 }]}>
        <StretchedArt name={`${id}-edge`} />
      </View>
      <View style={[styles.edge, styles.turned]}>
        <StretchedArt name={`${id}-edge`} />
      </View>
      {children}
    </View>
  );
}

/**
 * The height of `edge` is the same `uiSize(10)` as `MOUNT_EDGE`; change them together. `ring` is
 * shared by `Ring` and `Tick`, and its radius of 11 is half its side of 22, which makes it a
 * circle.
 */
const styles = StyleSheet.create({
  action: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(9),
    minHeight: uiSize(48),
    paddingHorizontal: uiSize(12),
    paddingVertical: uiSize(7),
    borderWidth: 1,
    overflow: 'hidden',
  },
  label: { flexShrink: 1, fontSize: uiSize(17), lineHeight: uiSize(22), textAlign: 'center' },
  choice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(11),
    paddingHorizontal: uiSize(13),
    paddingVertical: uiSize(8),
    borderWidth: 1.6,
    overflow: 'hidden',
  },
  icon: { width: uiSize(40), alignItems: 'center' },
  words: { flex: 1, gap: uiSize(2) },
  name: { fontSize: uiSize(17), lineHeight: uiSize(21), fontWeight: '700' },
  hint: { fontSize: uiSize(13), lineHeight: uiSize(17) },
  ring: {
    width: uiSize(22),
    height: uiSize(22),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderRadius: uiSize(11),
  },
  dot: { width: uiSize(12), height: uiSize(12), borderRadius: uiSize(6) },
  tick: { fontSize: uiSize(13), lineHeight: uiSize(18), fontWeight: '700' },
  panel: { gap: uiSize(10), padding: uiSize(12), borderWidth: 1, overflow: 'hidden' },
  mount: {
    padding: uiSize(8),
    borderWidth: 2,
    borderRadius: uiSize(10),
    boxShadow: '0 2px 6px #3d2e2155',
  },
  edge: { position: 'absolute', left: 0, right: 0, height: uiSize(10) },
  turned: { bottom: 0, transform: [{ rotate: '180deg' }] },
});
