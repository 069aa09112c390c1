/*
 * Puts the native player into a frame that is measured every 400 ms, and mounts it only while
 * enough of that frame lies inside the window. On the change from seen to unseen the owner's
 * onDeactivate is called too, so that it can drop its own state. A notice lies over the frame as
 * long as a call is going on.
 */
import { type ComponentProps, useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { placeOf } from '@/platform/view-place';
import { windowSize } from '@/platform/window-size';
import { NativeVideo } from '@/screens/media/video/native-video';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';

const INTERVAL_MS = 400;
const LEAST_SHARE = 0.25;

/**
 * Fills its container with a video that has a player only while a quarter of it is on screen: who scrolls it away stops it. It
 * says why it doesn't play beside a call.
 */
export function SeenVideo(props: ComponentProps<typeof NativeVideo>) {
  const isCalling = useCallBusy();
  const frame = useRef<View>(null);
  const [isSeen, setSeen] = useState(false);
  const stop = useSteadyHandler(() => props.onDeactivate?.());
  useEffect(() => {
    let isThere = true;
    // The effect's closure can't see later values of isSeen, so the last result is kept here. It
    // makes stop() run once per disappearance, and not before the video was first seen.
    let wasSeen = false;
    const look = async () => {
      const isVisible = !!frame.current && (await isOnScreen(frame.current));
      // Measuring is asynchronous: the component may be gone when the answer comes.
      if (!isThere) return;
      if (wasSeen && !isVisible) stop();
      wasSeen = isVisible;
      setSeen(isVisible);
    };
    void look();
    const timer = setInterval(look, INTERVAL_MS);
    return () => {
      isThere = false;
      clearInterval(timer);
    };
  }, [stop]);
  return (
    <View ref={frame} style={StyleSheet.absoluteFill}>
      {isSeen && <NativeVideo {...props} />}
      {isCalling && (
        <SectionText accessibilityRole="alert" style={styles.notice}>
          {t('Видео можно посмотреть после звонка.')}
        </SectionText>
      )}
    </View>
  );
}

async function isOnScreen(view: View): Promise<boolean> {
  const { x, y, width, height } = await placeOf(view);
  const window = windowSize();
  const across = Math.min(x + width, window.width) - Math.max(x, 0);
  const down = Math.min(y + height, window.height) - Math.max(y, 0);
  // Both overlaps must be positive, as two negative ones would multiply to a positive area. A
  // frame of 400 by 200 at y = -150 in a window 400 wide shows 400 * 50 = 20000 of 80000, just
  // enough; at y = -160 it shows 16000 and is unseen.
  return across > 0 && down > 0 && across * down >= LEAST_SHARE * width * height;
}

const styles = StyleSheet.create({
  notice: {
    position: 'absolute',
    // Below the button in the middle, and above the controls.
    top: '62%',
    left: 0,
    right: 0,
    padding: 8,
    fontSize: 14,
    textAlign: 'center',
    color: '#ffffff',
    backgroundColor: '#000000a6',
    pointerEvents: 'none',
  },
});
