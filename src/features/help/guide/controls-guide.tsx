/*
 * Shows one scene of the guide at a time: chips to choose it, its diagram, and a card that
 * explains the chosen control. ControlsGuide owns all the state, and both the tiles and the pager
 * of the card write the same position, so diagram and card agree. GuideLayout decides where each
 * tile goes and calls back with its number, from which the tile is built here. Numbers in the
 * diagram count from 1, the position from 0.
 */
import { type ReactNode, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { language } from '@/core/i18n/language';
import { Chip } from '@/ui/kit/controls/chip';
import { Icon } from '@/ui/kit/icons/icon';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ControlTile } from './control-tile';
import { guideCopy, guideScenes } from './guide-copy';
import { GuideLayout } from './guide-layouts';
import type { GuideControl, GuideSceneId, Pair } from './guide-scene';
import { phrases } from './phrases.words';

/** Lets people try what the app's buttons and gestures are for. Nothing in it does anything. */
export function ControlsGuide() {
  // The guide opens with the chat, although home is the first chip. Other values come only from
  // the chips, so the lookup of the scene below finds one.
  const [sceneId, setSceneId] = useState<GuideSceneId>('chat');
  // Must stay below the number of controls in the scene, as it is used as an index without a
  // check.
  const [position, setPosition] = useState(0);
  // Counts presses on tiles only. The chips and the pager leave it as it is.
  const [presses, setPresses] = useState(0);
  const say = (pair: Pair) => guideCopy(pair, language());
  const scene = guideScenes.find(({ id }) => id === sceneId)!;
  return (
    <View testID="controls-guide" style={styles.column}>
      <SectionText style={g.body}>{say(phrases.introduction)}</SectionText>
      <View style={styles.tabs}>
        {guideScenes.map(({ id, title }) => (
          <Chip
            key={id}
            isChosen={id === sceneId}
            onPress={() => {
              setSceneId(id);
              // Needed because scenes differ in length: position 6, the last of seven in the chat,
              // has no control among the five of groups. Both updates land in the same render, so
              // the old position never meets the new scene.
              setPosition(0);
            }}
          >
            {say(title)}
          </Chip>
        ))}
      </View>
      <View style={looks.diagram}>
        <View style={styles.heading}>
          <SectionText accessibilityRole="header" style={g.heading}>
            {say(scene.title)}
          </SectionText>
          <SectionText style={g.small}>{say(scene.subtitle)}</SectionText>
        </View>
        <GuideLayout
          scene={scene}
          tile={(number, room = 'part') => (
            <ControlTile
              key={number}
              control={scene.controls[number - 1]!}
              number={number}
              isChosen={number === position + 1}
              room={room}
              onPress={() => {
                // Tile 3 stores position 2.
                setPosition(number - 1);
                // Goes up even when the chosen tile is pressed again, so that press counts as a
                // new one too.
                setPresses(presses + 1);
              }}
            />
          )}
        />
        <SectionText style={[g.small, styles.note]}>{say(phrases.note)}</SectionText>
      </View>
      <Explanation
        control={scene.controls[position]!}
        position={position}
        count={scene.controls.length}
        say={say}
        onMove={setPosition}
        presses={presses}
      />
    </View>
  );
}

/**
 * Everything here comes from ControlsGuide; the card keeps no state of its own.
 */
type ExplanationProps = {
  control: GuideControl;
  /** From 0. */
  position: number;
  /**
   * The controls in this scene, so the last position is count - 1.
   */
  count: number;
  say: (pair: Pair) => string;
  /**
   * Takes the new position, also from 0.
   */
  onMove: (position: number) => void;
  /** How often something was touched in the diagram: what is said of it then comes into sight. */
  presses: number;
};

/**
 * Using presses as the key mounts a new RevealedPart after every press on a tile, while there is
 * none before the first press. Paging changes the text but mounts nothing. As a polite live
 * region, the card has its new text read out by screen readers once they are idle.
 */
function Explanation({ control, position, count, say, onMove, presses }: ExplanationProps) {
  // Each placeholder occurs once in the phrase, which is all that replace handles. Position 2 of 7
  // gives “CONTROL 3 OF 7”.
  const step = say(phrases.step)
    .replace('{n}', String(position + 1))
    .replace('{count}', String(count));
  return (
    <View testID="guide-explanation" accessibilityLiveRegion="polite" style={g.card}>
      {presses > 0 && <RevealedPart key={presses} style={styles.whole} />}
      <SectionText style={g.step}>{step}</SectionText>
      <SectionText accessibilityRole="header" style={g.heading}>
        {say(control.title)}
      </SectionText>
      <View style={styles.gesture}>
        <Icon name={control.icon} size={18} color={colors.blue} />
        <SectionText style={[g.small, g.flex]}>{say(control.gesture)}</SectionText>
      </View>
      <SectionText style={g.body}>{say(control.detail)}</SectionText>
      <View style={styles.pager}>
        <PagerButton label={say(phrases.previous)} isDisabled={position === 0} onPress={() => onMove(position - 1)}>
          <Icon name="back" size={18} color={colors.blue} />
          <SectionText style={looks.pagerText}>{say(phrases.back)}</SectionText>
        </PagerButton>
        <PagerButton
          label={say(phrases.following)}
          isDisabled={position === count - 1}
          onPress={() => onMove(position + 1)}
        >
          <SectionText style={looks.pagerText}>{say(phrases.next)}</SectionText>
          <Icon name="chevron" size={18} color={colors.blue} />
        </PagerButton>
      </View>
    </View>
  );
}

/**
 * The label replaces the visible text for screen readers: “Back” is announced as “Previous
 * control”.
 */
type PagerButtonProps = { label: string; isDisabled: boolean; onPress: () => void; children: ReactNode };

/**
 * A disabled button doesn't call onPress, and this is what keeps the position in range: the first
 * control can't go to -1, nor the last one to count.
 */
function PagerButton({ label, isDisabled, onPress, children }: PagerButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={isDisabled}
      onPress={onPress}
      style={[styles.pagerButton, isDisabled && styles.faded]}
    >
      {children}
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  diagram: {
    gap: uiSize(12),
    padding: uiSize(10),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    borderRadius: uiSize(20),
    backgroundColor: colors.surface,
  },
  pagerText: { fontSize: uiSize(16), fontWeight: '600', color: colors.blue },
}));

/**
 * The layer called whole fills the card but takes no touches. The pager buttons never get lower
 * than 44, even if uiSize makes that number smaller.
 */
const styles = StyleSheet.create({
  column: { gap: uiSize(16) },
  whole: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  tabs: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) },
  heading: { paddingTop: uiSize(6), paddingHorizontal: uiSize(8) },
  note: { textAlign: 'center' },
  gesture: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  pager: { flexDirection: 'row', justifyContent: 'space-between' },
  pagerButton: { flexDirection: 'row', alignItems: 'center', gap: uiSize(6), minHeight: Math.max(44, uiSize(44)) },
  faded: { opacity: 0.35 },
});
