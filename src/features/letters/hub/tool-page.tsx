/*
 * Puts the room where a partner is chosen into the frame of its tool: "point" has a frame of its
 * own, and the other tools share ActivityScreen. Both frames get the same way back and the same
 * backRef. The style of the device's bar comes from a separate hook, since the caller sets it
 * outside the page.
 */
import type { RefObject } from 'react';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { ActivityScreen } from '../../together/frame/activity-screen';
import { useActivityAppearance } from '../../together/frame/activity-styles';
import { usePhotoPointLook } from '../../together/photo-point/look/appearance';
import { PhotoPointScreen } from '../../together/photo-point/look/surface';
import { TogetherToolsRoom } from '../../together/room/tools-room';
import type { DeckTool } from '../../together/tools/deck';

type ToolPageProps = {
  tool: DeckTool;
  onBack: () => void;
  backRef: RefObject<(() => void) | null>;
  /**
   * Gets the step that shows the chat instead of running it, so the caller can close its window
   * first.
   */
  onExitToChat: (showChat: () => void) => void;
};

/** Where people begin something together: they choose with whom. */
export function ToolPage({ tool, onBack, backRef, onExitToChat }: ToolPageProps) {
  const peer = useSocialRuntime(({ selectedPeer }) => selectedPeer);
  const room = <TogetherToolsRoom tool={tool} initialPeer={peer} onExitToChat={onExitToChat} />;
  if (tool === 'point') {
    return (
      <PhotoPointScreen stage="lobby" title={t('Покажи где')} onClose={onBack} backRef={backRef}>
        {room}
      </PhotoPointScreen>
    );
  }
  return (
    <ActivityScreen entry service={tool} onBack={onBack} backRef={backRef}>
      {room}
    </ActivityScreen>
  );
}

/** What the bar of the device is to look like above the page. */
export function useToolBarStyle(tool: DeckTool): 'light-content' | 'dark-content' {
  // Both looks are read whatever the tool is, to keep the order of hooks. For "point" the look of
  // "surprise" is read too, but not used.
  const photoPoint = usePhotoPointLook();
  const activity = useActivityAppearance(tool === 'challenge' ? 'challenge' : 'surprise');
  if (tool !== 'point') return activity.barStyle;
  return photoPoint.barStyle;
}
