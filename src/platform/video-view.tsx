import { VideoView as PhoneView } from 'expo-video';
import { StyleSheet } from 'react-native';
import { phonePlayerOf, type VideoPlayer } from './video-player';

export type VideoViewProps = {
  player: VideoPlayer;
  fit: 'contain' | 'cover';
  /** With the device's own controls. Without them it takes no touches. */
  hasControls?: boolean;
};

/** Whether the controls can fill the screen. Those of a phone would open another app for it, as far as this one can tell. */
export const CONTROLS_FILL_SCREEN: boolean = false;

/** Fills its container with the pictures of a player. Until there is one, what lies below is seen. */
export function VideoView({ player, fit, hasControls = false }: VideoViewProps) {
  return (
    <PhoneView
      player={phonePlayerOf(player)}
      contentFit={fit}
      nativeControls={hasControls}
      fullscreenOptions={{ enable: CONTROLS_FILL_SCREEN }}
      // The other kind can be neither cut round nor moved with what is around it.
      surfaceType="textureView"
      style={[StyleSheet.absoluteFill, !hasControls && { pointerEvents: 'none' }]}
    />
  );
}
