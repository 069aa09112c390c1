/*
 * Decides whether a hint may show at all, then draws it over the app or over one surface. The
 * outer component checks that hints are enabled, the middle one that nothing more urgent is going
 * on, and only then is the layer mounted that searches for a hint. Unmounting it ends the search
 * and its timer.
 */
import { useRef, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { launchLink, pendingInvitationLink, watchInvitationLink, watchLaunchLink } from '@/account/opening-link';
import { hintsEnabled, tutorialCycle } from '@/model/tutorial/tutorial-store';
import { keyboard } from '@/platform/keyboard';
import { useSignInOffer } from '@/screens/shell/sign-in-offer';
import { useTutorialRevision } from '@/screens/shell/tutorial-targets';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { HintCard } from './hint-card';
import { hintPalette } from './hint-palette';
import type { Rectangle } from './placement';
import { type Surface, useTopSurface } from './surfaces';
import { TutorialArrow } from './tutorial-arrow';
import { useHint } from './use-hint';

/** Without a surface it is that of the app's own window. */
type RuntimeProps = { surface?: Surface | undefined };

/** Shows one hint at a time, beside the control that it speaks of. */
export function TutorialRuntime({ surface }: RuntimeProps) {
  useTutorialRevision();
  // With a new cycle everything begins anew.
  return hintsEnabled() && <QuietMoment key={tutorialCycle()} surface={surface} />;
}

/**
 * A boolean rather than the position itself: the store hook renders again when the keyboard comes
 * or goes, not when its top merely moves.
 */
const hasKeyboard = () => keyboard.top !== null;

function QuietMoment({ surface }: RuntimeProps) {
  const isInFront = useAppVisible();
  const isTyping = useSyncExternalStore(keyboard.watch, hasKeyboard);
  const isCovered = useMediaViewerVisible();
  const top = useTopSurface();
  // These come first.
  const mustSignIn = useSignInOffer() !== undefined;
  const invitation = useSyncExternalStore(watchInvitationLink, pendingInvitationLink);
  const personalLink = useSyncExternalStore(watchLaunchLink, launchLink);
  const isFree = !mustSignIn && !invitation && !personalLink;
  // A surface is compared by identity, so only the one opened last shows hints. Sign-in, links and
  // the media viewer hold back only the app's own window, which also stays quiet while any surface
  // is open.
  const isOnTop = surface ? surface === top : !top && !isCovered && isFree;
  return isInFront && !isTyping && isOnTop && <HintLayer surface={surface} />;
}

function HintLayer({ surface }: RuntimeProps) {
  const host = useRef<View>(null);
  // A ref, since a new width needs no render: the search reads it to find the scale. Laid out 400
  // wide but measured as 200, the layer has scale 0.5; while the width is still 0, the scale
  // counts as 1.
  const layoutWidth = useRef(0);
  const { hint, isReady, ...actions } = useHint(host, layoutWidth, surface);
  const { ring, accent } = hintPalette();
  // The card is rendered before `isReady`, because its own layout supplies the height that makes
  // it ready; ring and arrow wait for the final place. The view must not be collapsed, as the
  // search measures it through `host`.
  return (
    <View
      ref={host}
      collapsable={false}
      onLayout={({ nativeEvent }) => {
        layoutWidth.current = nativeEvent.layout.width;
      }}
      style={styles.layer}
    >
      {hint && isReady && (
        <>
          <View aria-hidden style={[styles.ring, around(hint.placement.target), { borderColor: ring }]} />
          <TutorialArrow placement={hint.placement} width={hint.hostWidth} height={hint.hostHeight} color={accent} />
        </>
      )}
      {hint && <HintCard key={hint.id} {...hint} card={hint.placement.card} isReady={isReady} {...actions} />}
    </View>
  );
}

const DISTANCE = 2;

function around({ x, y, width, height }: Rectangle) {
  // A target 50 wide gets a ring 54 wide that starts 2 to its left. The corner radius depends on
  // the target's width, not on the ring's.
  return {
    left: x - DISTANCE,
    top: y - DISTANCE,
    width: width + 2 * DISTANCE,
    height: height + 2 * DISTANCE,
    borderRadius: uiSize(width <= uiSize(60) ? 24 : 17),
  };
}

/**
 * With `box-none` the layer covers the whole window yet takes no touches itself; only the card in
 * it does.
 */
const styles = StyleSheet.create({
  layer: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, zIndex: 10_000, pointerEvents: 'box-none' },
  ring: { position: 'absolute', borderWidth: 1, backgroundColor: '#b4a0d40b', pointerEvents: 'none' },
});
