import { useContext, useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { claimVoicePlayback, type PlaybackClaim } from '@/basics/playback-claim';
import { t } from '@/core/i18n/language';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { NativeVideo } from '@/screens/media/video/native-video';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import type { LearnRatio } from './media-shape';

type InlineVideoProps = {
  uri: string | undefined;
  onRatio: LearnRatio;
  /** Opens it full screen, which says during a call why it isn't played. */
  onOpen: (() => void) | undefined;
};

/** Lies over the still of a video. Its button plays it right there; whatever covers the chat or is heard next ends that. */
export function InlineVideo({ uri, onRatio, onOpen }: InlineVideoProps) {
  // One that still arrives gets another address once it is whole. Until that is loaded, and after it, the old one plays on.
  const [played, setPlayed] = useState<{ uri: string; owner: PlaybackClaim }>();
  const [state, setState] = useState<'still' | 'playing' | 'failed'>('still');
  const toggle = useRef<(() => void) | null>(null);
  const isCovered = useMediaViewerVisible();
  const isCallBusy = useCallBusy();
  const isSelecting = useContext(MessageMediaActionContext)?.selecting ?? false;
  const isHeld = isCovered || isCallBusy || isSelecting;

  const end = () => {
    setPlayed(undefined);
    setState('still');
  };
  useEffect(() => {
    if (isHeld) setPlayed(undefined);
  }, [isHeld]);
  useEffect(() => played?.owner.release, [played]);
  const play = (address: string) => setPlayed({ uri: address, owner: claimVoicePlayback(end) });
  const press = useInnerPress(() => {
    if (isCallBusy) onOpen?.();
    else if (played) toggle.current?.();
    else if (uri && !isHeld) play(uri);
  });
  const isMoved = state === 'failed' && uri !== undefined && uri !== played?.uri;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each address
  useEffect(() => {
    // It was whole just as somebody pressed play: nothing can be played any more where it had been arriving.
    if (isMoved && played) play(uri);
  }, [isMoved]);
  if (isSelecting || !(uri || played)) return null;
  const isPlaying = played !== undefined && state === 'playing';
  return (
    <>
      {played && !isHeld && (
        <NativeVideo
          uri={played.uri}
          inline
          autoPlay
          pendingOwner={played.owner}
          toggleRef={toggle}
          onPlayingChange={plays => setState(plays ? 'playing' : 'still')}
          onFailure={() => setState('failed')}
          onDeactivate={end}
          onAspectRatio={ratio => onRatio(ratio, false)}
        />
      )}
      {!(played && state === 'failed') && (
        <View style={styles.centre}>
          <IconButton
            {...press}
            icon={isPlaying ? 'pause' : 'play'}
            size={26}
            color="#ffffff"
            label={t(isPlaying ? 'Приостановить видео' : 'Воспроизвести видео')}
            style={styles.button}
          />
        </View>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  centre: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'box-none',
  },
  button: { width: chatUiSize(52), height: chatUiSize(52), borderRadius: chatUiSize(26), backgroundColor: '#00000073' },
});
