/*
 * Draws a list row: a surface, something leading, the words, and a mark at the end. The same
 * content goes into a pressable or, without onPress, into a plain view. Surface and height depend
 * on the setup part, the selection and the scene. RadioMark and SetupIcon draw the small signs
 * that go with choices and with the setup of a new challenge.
 */
import { type ReactNode, useContext } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import type { SetupPart, Surface } from '../../frame/looks/challenge-dress';
import { ChallengeSceneContext, challengeArt, useChallengeLook, useUnits } from './challenge-look';
import { Glyph } from './glyph';
import { ChallengeSurface } from './surface';
import { Words } from './words';

type RowProps = {
  id: string;
  title: string;
  subtitle?: string | false | undefined;
  leading?: ReactNode;
  /** Without it a row that can be pressed says so by itself. */
  trailing?: ReactNode;
  /** Below the words. */
  children?: ReactNode;
  /** Of a new challenge. */
  part?: SetupPart;
  surface?: Surface;
  isCompact?: boolean;
  /** The words stand below what leads. */
  isStacked?: boolean;
  /** One choice among several, or a box to tick. */
  choice?: 'radio' | 'checkbox';
  isSelected?: boolean;
  disabled?: boolean;
  /** Without it the row only says something. */
  onPress?: (() => void) | undefined;
};

/**
 * Both heights are in units of the page; this one is for scenes to which the look gives no row
 * height.
 */
const USUAL_HEIGHT = 31;
const COMPACT_HEIGHT = 21;

export function ChallengeRow(props: RowProps) {
  const { id, title, subtitle, leading, trailing, children, isStacked, isCompact = false } = props;
  const { choice, part, isSelected = false, disabled, onPress } = props;
  const { muted, rows } = useChallengeLook();
  const scene = useContext(ChallengeSceneContext);
  const unit = useUnits();
  // A surface from the caller wins, then that of the part, and only then does the selection count.
  // A selected row with a part therefore keeps the surface of the part.
  const surface = props.surface ?? (part ? (`config-${part}` as const) : isSelected ? 'selected' : 'row');
  // A part also wins over isCompact, which in turn wins over the height for the scene.
  const height = part ? rows[part] : isCompact ? COMPACT_HEIGHT : (rows[scene] ?? USUAL_HEIGHT);
  // The floor of 44 is only for rows that can be pressed: on a page 380 wide a compact row comes
  // to 42, and is raised to 44 if it has onPress. A disabled row that is selected isn't faded, so
  // the choice stays readable.
  const style = [
    styles.row,
    {
      minHeight: Math.max(onPress ? 44 : 0, unit(height)),
      gap: unit(5),
      paddingHorizontal: unit(6),
      paddingVertical: unit(isCompact ? 2 : 3),
    },
    isStacked && styles.stacked,
    disabled && !isSelected && styles.disabled,
  ];
  // Only null or undefined in trailing brings up the marks by default; false leaves the end of the
  // row empty. A radio shows its ring even when not chosen, a checkbox shows a check only when
  // selected, and the chevron needs onPress and no choice.
  const content = (
    <>
      <ChallengeSurface kind={surface} />
      {leading}
      <View style={[!isStacked && styles.words, { gap: unit(1.6) }]}>
        <Words size={isCompact ? 8.2 : 8.8} centred={isStacked} style={{ fontWeight: '600' }}>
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
        (choice === 'radio' ? (
          <RadioMark isChosen={isSelected} />
        ) : choice ? (
          isSelected && <Glyph name="check" size={9} />
        ) : (
          onPress && <Glyph name="chevron" size={8.5} colour={muted} />
        ))}
    </>
  );
  if (!onPress) {
    // Screen readers find nothing inside of a button, and here there may be some.
    return (
      <View testID={id} style={style}>
        {content}
      </View>
    );
  }
  // The props of the choice are spread after the role of a button, so a role among them replaces
  // it.
  return (
    <Pressable
      accessibilityRole="button"
      {...(choice && choiceProps(choice, isSelected))}
      testID={id}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [style, pressed && styles.pressed]}
    >
      {content}
    </Pressable>
  );
}

/**
 * The chosen style comes last in the list, so its border and fill override the muted ring.
 */
function RadioMark({ isChosen }: { isChosen: boolean }) {
  const { muted, accent, primaryInk } = useChallengeLook();
  const unit = useUnits();
  const side = unit(12);
  const chosen = { borderWidth: 1.4, borderColor: accent, backgroundColor: accent };
  return (
    <View
      style={[
        styles.mark,
        { width: side, height: side, borderRadius: side / 2, borderColor: muted },
        isChosen && chosen,
      ]}
    >
      {isChosen && <Glyph name="check" size={7.5} colour={primaryInk} />}
    </View>
  );
}

type SetupIconProps = { part: SetupPart } | { isChosen: boolean };

/** A thing of the look beside the rows of a new challenge. */
export function SetupIcon(props: SetupIconProps) {
  const { id, icons } = useChallengeLook();
  const unit = useUnits();
  // The answers yes and no share the icons table with the parts, so one lookup gives the size of
  // either. The file names differ: a part ends in -icon, while an answer becomes choice-yes or
  // choice-no.
  const icon = 'part' in props ? props.part : props.isChosen ? 'yes' : 'no';
  const [width, height] = icons[icon];
  return (
    <Image
      aria-hidden
      source={challengeArt(`surfaces/${id}-config-${'part' in props ? `${icon}-icon` : `choice-${icon}`}`)}
      resizeMode="contain"
      fadeDuration={0}
      style={{ width: unit(width), height: unit(height) }}
    />
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  stacked: { flexDirection: 'column', justifyContent: 'center' },
  words: { flex: 1, minWidth: 0 },
  pressed: { opacity: 0.86 },
  disabled: { opacity: 0.62 },
  mark: { flexShrink: 0, alignItems: 'center', justifyContent: 'center', borderWidth: 1 },
});
