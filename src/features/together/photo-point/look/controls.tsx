import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { type PhotoPointTheme, photoPointSerif, usePhotoPointStyle } from './appearance';
import { PhotoPointButton, type PhotoPointButtonProps } from './button';
import { PhotoPointIcon, type PhotoPointIconName } from './icon';
import { PhotoPointTexture, StretchedArt } from './texture';

type PhotoPointActionProps = Pick<PhotoPointButtonProps, 'id' | 'label' | 'disabled' | 'style'> & {
  run: () => void;
  /** What most people want to do next. */
  primary?: boolean;
  /** Drawn with a line in the colour of the look. */
  outline?: boolean;
  icon?: PhotoPointIconName | undefined;
};

const corners: { [theme in PhotoPointTheme]: number } = { field: 24, tracing: 15, workshop: 11, lightbox: 11 };
/** Around what stands out most; the other looks do with their ordinary line. */
const edges: { [theme in PhotoPointTheme]?: { action: string; choice: string } } = {
  workshop: { action: '#ff9c3d', choice: '#f17c32' },
  lightbox: { action: '#73f2ee', choice: '#55f1ed' },
};

export function PhotoPointAction({
  run,
  primary = false,
  outline = false,
  icon,
  style,
  ...rest
}: PhotoPointActionProps) {
  const look = usePhotoPointStyle();
  const { id, button, white, paper, selected, line, blue, ink, shadow } = look;
  const color = primary ? white : outline ? blue : ink;
  const colors = primary
    ? { backgroundColor: button, borderColor: edges[id]?.action ?? line }
    : { backgroundColor: outline ? selected : paper, borderColor: outline ? blue : line };
  return (
    <PhotoPointButton
      {...rest}
      onPress={run}
      style={[styles.action, colors, { borderRadius: uiSize(corners[id]), boxShadow: `0 3px 5px ${shadow}` }, style]}
    >
      <PhotoPointTexture kind={primary ? 'accent' : 'paper'} opacity={primary ? 1 : 0.36} />
      {icon && <PhotoPointIcon name={icon} size={21} color={primary ? white : blue} />}
      <SectionText
        style={[styles.label, { color, fontFamily: photoPointSerif(id), fontWeight: id === 'field' ? '600' : '700' }]}
      >
        {rest.label}
      </SectionText>
    </PhotoPointButton>
  );
}

type PhotoPointChoiceProps = {
  id: string;
  label: string;
  hint: string;
  icon: PhotoPointIconName;
  run: () => void;
  disabled?: boolean;
  selected?: boolean;
  /** A press only chooses: something else goes on with it. */
  radio?: boolean;
};

/** One thing to choose, with a word about it: in each look as its own material has it. */
export function PhotoPointChoice({ id, label, hint, icon, run, disabled, selected, radio }: PhotoPointChoiceProps) {
  const look = usePhotoPointStyle();
  const { id: theme, paper, line, blue, ink, muted, shadow } = look;
  const row = rows[theme];
  const isRadio = radio || row.isRadio;
  return (
    <PhotoPointButton
      id={id}
      label={label}
      onPress={run}
      disabled={disabled}
      isSelected={!!selected}
      choice={isRadio ? 'radio' : undefined}
      style={[
        styles.choice,
        { minHeight: uiSize(row.height), borderRadius: uiSize(row.corner) },
        row.art
          ? { borderColor: selected ? blue : 'transparent' }
          : {
              backgroundColor: selected ? look.selected : paper,
              borderColor: selected ? (edges[theme]?.choice ?? blue) : line,
              boxShadow: `0 3px 5px ${shadow}`,
            },
      ]}
    >
      {row.art && <StretchedArt name={selected && row.selectedArt ? row.selectedArt : row.art} />}
      <View style={styles.icon}>
        <PhotoPointIcon name={icon} size={32} color={ink} />
      </View>
      <View style={styles.words}>
        <SectionText style={[styles.name, { color: ink, fontFamily: photoPointSerif(theme) }]}>{label}</SectionText>
        <SectionText style={[styles.hint, { color: muted }]}>{hint}</SectionText>
      </View>
      {isRadio ? (
        <Ring isOn={!!selected} />
      ) : selected ? (
        <Tick />
      ) : (
        <PhotoPointIcon name="chevron" size={16} color={ink} />
      )}
    </PhotoPointButton>
  );
}

type ChoiceRow = { height: number; corner: number; isRadio?: boolean; art?: string; selectedArt?: string };

const rows: { [theme in PhotoPointTheme]: ChoiceRow } = {
  workshop: { height: 70, corner: 12 },
  lightbox: { height: 77, corner: 12, isRadio: true },
  tracing: { height: 68, corner: 17, art: 'tracing-source-row', selectedArt: 'tracing-selected-row' },
  field: { height: 79, corner: 4, art: 'field-source-row' },
};

/** Whether one choice among several is taken. */
function Ring({ isOn }: { isOn: boolean }) {
  const { blue, muted } = usePhotoPointStyle();
  return (
    <View style={[styles.ring, { borderColor: isOn ? blue : muted }]}>
      {isOn && <View style={[styles.dot, { backgroundColor: blue }]} />}
    </View>
  );
}

export function Tick() {
  const { blue, white } = usePhotoPointStyle();
  return (
    <View style={[styles.ring, { backgroundColor: blue, borderColor: blue }]}>
      <SectionText matchIos style={[styles.tick, { color: white }]}>
        ✓
      </SectionText>
    </View>
  );
}

type BoxProps = { id?: string; style?: StyleProp<ViewStyle>; children?: ReactNode };

/** A card on the page. */
export function PhotoPointPanel({ id, style, children }: BoxProps) {
  const { line, radius, paper, shadow } = usePhotoPointStyle();
  const look = {
    borderColor: line,
    borderRadius: uiSize(radius),
    backgroundColor: paper,
    boxShadow: `0 2px 5px ${shadow}`,
  };
  return (
    <View testID={id} style={[styles.panel, look, style]}>
      <PhotoPointTexture kind="paper" opacity={0.3} />
      {children}
    </View>
  );
}

/** How far the mount of a photo reaches around it. */
export const photoFrameEdge = (theme: PhotoPointTheme) => (theme === 'field' ? uiSize(10) : 0);

/** What a photo is mounted on. */
export function PhotoPointFrame({ style, children }: BoxProps) {
  const { id } = usePhotoPointStyle();
  if (id !== 'field') return <View style={style}>{children}</View>;
  return (
    <View style={[styles.mount, style]}>
      <StretchedArt name="field-paper" />
      <View style={[styles.edge, { top: 0 }]}>
        <StretchedArt name="field-edge" />
      </View>
      <View style={[styles.edge, styles.turned]}>
        <StretchedArt name="field-edge" />
      </View>
      {children}
    </View>
  );
}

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
    borderColor: '#dfcbb0',
    borderRadius: uiSize(10),
    backgroundColor: '#fef5e2',
    boxShadow: '0 2px 6px #3d2e2155',
  },
  edge: { position: 'absolute', left: 0, right: 0, height: uiSize(10) },
  turned: { bottom: 0, transform: [{ rotate: '180deg' }] },
});
