/*
 * Lays out a whole challenge page: background, content under its heading, and action buttons.
 * ChallengePage publishes the scene through context, and Page and all below it read their places
 * and pictures by it. Page then turns the positions of the look into padding and a least content
 * height, and puts everything either into a fixed view or into one that scrolls.
 */
import { type ReactNode, useContext } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { useActivityHeading } from '../../frame/activity-host';
import { useActivityLayout } from '../../frame/activity-layout';
import type { ChallengeScene } from '../../frame/looks/activity-look';
import { ActivityBackdropBridge } from '../../frame/plates';
import { type ChallengeAction, ChallengeButton } from './button';
import {
  ChallengeSceneContext,
  challengeArt,
  lookText,
  type PageWords,
  useChallengeLook,
  usePlace,
  useUnits,
} from './challenge-look';
import { ChallengePageHeading } from './heading';

type PageProps = PageWords & {
  scene: ChallengeScene;
  children?: ReactNode;
  actions?: readonly ChallengeAction[];
  /** The actions stand in one row. */
  isQuestion?: boolean;
  /** It fills the screen, and scrolls inside. */
  isFixed?: boolean;
  /** Above the heading. */
  progress?: ReactNode;
  /** Behind everything. */
  backdrop?: ReactNode;
};

/** A page of a challenge in its look, below the head of the screen. */
export function ChallengePage({ scene, ...props }: PageProps) {
  // The provider has to be above Page: a component doesn't see a context that it provides itself,
  // so usePlace in Page would otherwise answer for the scene further out.
  return (
    <ChallengeSceneContext.Provider value={scene}>
      <Page {...props} />
    </ChallengeSceneContext.Provider>
  );
}

function Page({ isFixed = false, backdrop, actions = [], isQuestion = false, ...rest }: Omit<PageProps, 'scene'>) {
  const scene = useContext(ChallengeSceneContext);
  const { id, names } = useChallengeLook();
  const { refBodyStart, extraHeight, px } = useActivityLayout();
  const place = usePlace();
  const unit = useUnits();
  useActivityHeading(scene, lookText(names[scene] ?? names.other, rest));
  // The look counts from higher up than where the body of the page begins, so that start is taken
  // off. With a place.top of 60 units at 2 pixels each and a body starting at 100, 20 remain; a
  // body starting lower than the place gives 0.
  const top = Math.max(0, unit(place.top) - px(refBodyStart));
  const page = { paddingTop: top, paddingHorizontal: unit(place.side) };
  // The buttons stand where the look has them, and lower when the page is long.
  const least = place.actions ? unit(place.actions - GAP) + extraHeight - px(refBodyStart) - top : 0;
  // False without actions, and then the content grows to the whole page and ignores least. GAP is
  // already taken off least because the buttons bring it back as their top margin.
  const buttons = actions.length > 0 && <Buttons actions={actions} isQuestion={isQuestion} isFixed={isFixed} />;
  // The key on the scrolling view makes a new one for each scene, so a page doesn't take over the
  // scroll position of the one before. Only that branch draws the backdrop.
  return (
    <View testID={`challenge-screen-${scene}`} style={styles.fill}>
      <Image
        aria-hidden
        source={challengeArt(`${id}-background`)}
        resizeMode="stretch"
        fadeDuration={0}
        style={styles.ground}
      />
      {isFixed ? (
        <View style={[styles.fill, page, { paddingBottom: 8 }]}>
          <ActivityBackdropBridge />
          <Content {...rest} style={styles.fill} />
          {buttons}
        </View>
      ) : (
        <ServiceScrollView
          key={scene}
          keyboardShouldPersistTaps="handled"
          style={styles.fill}
          contentContainerStyle={[styles.whole, page, { paddingBottom: unit(8) }]}
        >
          <ActivityBackdropBridge />
          {backdrop}
          <Content {...rest} style={buttons ? { minHeight: Math.max(0, least) } : styles.whole} />
          {buttons}
        </ServiceScrollView>
      )}
    </View>
  );
}

/** Between the content and the buttons at least. */
const GAP = 5;

type ContentProps = PageWords & { progress?: ReactNode; children?: ReactNode; style: object };

/**
 * What is left in words is the title and subtitle, which go on to the heading.
 */
function Content({ progress, children, style, ...words }: ContentProps) {
  const unit = useUnits();
  return (
    <View style={[{ gap: unit(4) }, style]}>
      {progress}
      <ChallengePageHeading {...words} />
      {children}
    </View>
  );
}

type ButtonsProps = { actions: readonly ChallengeAction[]; isQuestion: boolean; isFixed: boolean };

/**
 * For a question, the row and isShared work together: one puts the buttons side by side, the other
 * lets them split the width. isShared comes after the spread, so it overrides what an action says.
 * Ids are keys here and must differ within a page.
 */
function Buttons({ actions, isQuestion, isFixed }: ButtonsProps) {
  const unit = useUnits();
  return (
    <View
      style={[
        isQuestion && styles.row,
        {
          gap: unit(4),
          marginTop: isFixed ? 4 : unit(GAP),
        },
      ]}
    >
      {actions.map(action => (
        <ChallengeButton key={action.id} {...action} isShared={isQuestion} />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  whole: { flexGrow: 1 },
  ground: { position: 'absolute', top: 0, left: 0, width: '100%', height: '100%' },
  row: { flexDirection: 'row' },
});
