/*
 * Shows the scenes of two activity services, each inside a real activity screen of fixed height.
 * The entry gives a generic list its service, scene names and page component; the list wraps each
 * page in its own screen, and the page sets its heading and measures itself through the frame's
 * hooks.
 */
import type { ComponentType } from 'react';
import { ScrollView, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useActivityHeading } from '@/features/together/frame/activity-host';
import { useActivityLayout } from '@/features/together/frame/activity-layout';
import { ActivityScreen } from '@/features/together/frame/activity-screen';
import type { ActivityService } from '@/features/together/frame/activity-styles';
import { challengeScenes, roleScenes } from '@/features/together/frame/looks/activity-look';
import { ActivityBackdropBridge, ActivityScrollingPlate } from '@/features/together/frame/plates';
import { ActivityThemeChoices } from '@/features/together/frame/theme-choices';
import { SectionText } from '@/ui/kit/text/section-text';
import type { GalleryEntry } from '../entries';

/** A page as long as the screen, with what it has of the frame. */
function Page({ scene }: { scene: string }) {
  // The raw scene name serves as the heading, so neighbouring frames can be told apart.
  useActivityHeading(scene, t('Открыть настройки приложения'));
  // The least height is what remains under the start of the body: a height of 640 with the body
  // starting at 100 gives 540. A short page thus still fills its frame.
  const { height, bodyStart, px } = useActivityLayout();
  return (
    <ScrollView contentContainerStyle={{ minHeight: height - bodyStart }}>
      <ActivityScrollingPlate />
      <ActivityBackdropBridge />
      <View style={{ margin: px(24), padding: px(12), borderRadius: px(10), backgroundColor: '#ffffffd0' }}>
        <SectionText>{scene}</SectionText>
      </View>
    </ScrollView>
  );
}

/**
 * The type parameter ties the list to the page, which has to accept every scene name in that list.
 */
type ScenesProps<Scene extends string> = {
  service: ActivityService;
  scenes: readonly Scene[];
  page: ComponentType<{ scene: Scene }>;
};

/**
 * `page` is renamed because JSX takes a lowercase tag for a built-in element.
 */
function Scenes<Scene extends string>({ service, scenes, page: Page }: ScenesProps<Scene>) {
  return (
    <>
      <ActivityThemeChoices service={service} />
      {scenes.map(scene => (
        <View key={scene} style={{ height: 640 }}>
          <ActivityScreen
            service={service}
            title={t('Открыть настройки приложения')}
            mediaViewer={scene === 'viewer'}
            updates={
              <SectionText>
                {t('В настройках приложения включите «Микрофон» и «Камера», затем вернитесь в приложение.')}
              </SectionText>
            }
            onBack={() => {}}
          >
            <Page scene={scene} />
          </ActivityScreen>
        </View>
      ))}
    </>
  );
}

export const entry: GalleryEntry = {
  title: 'Activities: every page in the chosen look',
  // Each list returns a fragment, so its theme choices and frames are direct children of this
  // view, and the gap of 16 falls between all of them.
  draw: () => (
    <View style={{ gap: 16 }}>
      <Scenes service="surprise" scenes={roleScenes} page={Page} />
      <Scenes service="challenge" scenes={challengeScenes} page={Page} />
    </View>
  ),
};
