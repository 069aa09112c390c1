import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react';
import { Pressable, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { InsetsProvider } from '@/platform/window-frame';
import { SectionText } from '@/ui/kit/text/section-text';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { type ActivityService, useActivityAppearance } from './activity-styles';

/** Answers a request to go back; true when that has been done. */
export type BackHandler = () => boolean;

export type ActivityScreenProps = {
  service: ActivityService;
  /** Leaves the activity. Called when nothing inside of it is left to close. */
  onBack: () => void;
  children?: ReactNode;
  /** Something is being saved: nobody leaves meanwhile. */
  busy?: boolean;
  /** The page that is shown, by which the head is chosen. Pages inside say it by `useActivityHeading`. */
  scene?: string;
  /** The name of the page, where its head has one. */
  title?: string;
  /** The first page of the activity, from which chats are chosen. */
  entry?: boolean;
  /** A photo or a film fills the screen. */
  mediaViewer?: boolean;
  /** What the bell in the head opens. */
  updates?: ReactNode;
  /** Lies over the page. */
  overlay?: ReactNode;
  onOverlayClose?: () => void;
  /** Given the function that goes one step back, for whoever hears of the device's “back”. */
  backRef?: RefObject<(() => void) | null>;
};

export function ActivityScreen({ service, onBack, busy, title, children, backRef }: ActivityScreenProps) {
  useLanguage();
  const { id } = useActivityAppearance(service);
  useLayoutEffect(() => {
    if (!backRef) return;
    const back = () => {
      if (!busy) onBack();
    };
    backRef.current = back;
    return () => {
      if (backRef.current === back) backRef.current = null;
    };
  });
  return (
    <InsetsProvider>
      <View testID={`activity-screen-${service}-${id}`} style={{ flex: 1, backgroundColor: '#fff' }}>
        <Pressable accessibilityRole="button" accessibilityLabel={t('Назад')} disabled={busy} onPress={onBack}>
          <SectionText>{title ?? '‹'}</SectionText>
        </Pressable>
        {children}
      </View>
    </InsetsProvider>
  );
}

/** An activity over the chat, or over whatever opened it. */
export function ActivityWindow({ backRef: _, ...screen }: ActivityScreenProps) {
  const { barStyle } = useActivityAppearance(screen.service);
  const back = useRef<(() => void) | null>(null);
  return (
    <TogetherToolModal
      edgeToEdgeBarStyle={screen.mediaViewer ? 'light-content' : barStyle}
      onRequestClose={() => (back.current ? back.current() : !screen.busy && screen.onBack())}
    >
      <ActivityScreen {...screen} backRef={back} />
    </TogetherToolModal>
  );
}
