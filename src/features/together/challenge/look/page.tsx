import type { ReactNode } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { useLanguage } from '@/core/i18n/use-language';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { useActivityHeading } from '../../frame/activity-host';
import type { ChallengeScene } from '../../frame/looks/activity-look';
import { ActivityBackdropBridge } from '../../frame/plates';
import { type ChallengeAction, ChallengeButton } from './button';
import { challengeArt, PAGE_MARGIN, useChallengeLook, useUnits } from './challenge-look';
import { ChallengePageHeading } from './heading';

type PageProps = {
  scene: ChallengeScene;
  title: string;
  subtitle?: string | undefined;
  children?: ReactNode;
  /** Stand at the lower end. */
  actions?: readonly ChallengeAction[];
  /** The actions stand in one row. */
  isQuestion?: boolean;
  /** It fills the screen, and scrolls inside. */
  isFixed?: boolean;
};

/** A page of a challenge in its look, below the head of the screen. */
export function ChallengePage(props: PageProps) {
  const { scene, title, subtitle, children, actions = [], isQuestion = false, isFixed = false } = props;
  useLanguage();
  const { id, isPageInHead } = useChallengeLook();
  const unit = useUnits();
  useActivityHeading(scene, isPageInHead && title);
  const page = { padding: unit(PAGE_MARGIN), paddingTop: unit(4), gap: unit(5) };
  const content = (
    <>
      <ActivityBackdropBridge />
      <ChallengePageHeading scene={scene} title={title} subtitle={subtitle} />
      {children}
      {actions.length > 0 && (
        <View style={[styles.actions, isQuestion && styles.question, { gap: unit(4) }]}>
          {actions.map(action => (
            <ChallengeButton key={action.id} {...action} isShared={isQuestion} />
          ))}
        </View>
      )}
    </>
  );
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
        <View style={[styles.fill, page]}>{content}</View>
      ) : (
        <ServiceScrollView
          key={scene}
          keyboardShouldPersistTaps="handled"
          style={styles.fill}
          contentContainerStyle={[styles.whole, page]}
        >
          {content}
        </ServiceScrollView>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  whole: { flexGrow: 1 },
  ground: { position: 'absolute', top: 0, left: 0, width: '100%', height: '100%' },
  actions: { marginTop: 'auto' },
  question: { flexDirection: 'row' },
});
