/*
 * Draws two tiles in a row, one for the user and one for the other side of a call.
 * TogetherCallTiles settles from the call which streams may be shown, and passes undefined where
 * there is no picture to draw. Tile then draws the stream it gets, or an avatar in its place. Both
 * tiles share one onExpand, so a press on either does the same.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { within } from '@/basics/within';
import { t } from '@/core/i18n/language';
import type { TrackStream } from '@/platform/media-stream';
import { StreamView } from '@/platform/stream-view';
import { useWindowSize } from '@/platform/window-frame';
import { callColors } from '@/screens/calls/call-look';
import { hasPeerVideo, isOwnVideoMirrored, type ShownCall } from '@/screens/calls/shown-call';
import { Icon } from '@/ui/kit/icons/icon';
import { CallAvatar } from '@/ui/kit/people/call-avatar';
import { SectionText } from '@/ui/kit/text/section-text';

type TogetherCallTilesProps = {
  call: ShownCall;
  /** Shows the whole call; there from the opening on. */
  onExpand?: (() => void) | undefined;
};

/** The pictures of the two, side by side above their letter. */
export function TogetherCallTiles({ call, onExpand }: TogetherCallTilesProps) {
  const { local, remote, camera, videoAdaptation, contact } = call;
  // Without videoAdaptation the mode is undefined, which differs from 'audio', so a camera that is
  // on is shown. Once the mode is 'audio' the tile falls back to the avatar, even with the camera
  // still on.
  const isOwnShown = camera === 'on' && videoAdaptation?.mode !== 'audio';
  return (
    <View style={styles.tiles}>
      <Tile
        name={t('Вы')}
        stream={isOwnShown ? local : undefined}
        isMirrored={isOwnVideoMirrored(call)}
        onExpand={onExpand}
      />
      <Tile
        name={contact.name}
        photo={contact.photo || contact.profilePhoto}
        stream={hasPeerVideo(call) ? remote : undefined}
        onExpand={onExpand}
      />
    </View>
  );
}

type TileProps = {
  name: string;
  photo?: string | undefined;
  stream: TrackStream | undefined;
  isMirrored?: boolean;
  /**
   * Required, though it may be undefined: without it the tile can't be pressed, has another label
   * for screen readers and lacks the corner icon.
   */
  onExpand: (() => void) | undefined;
};

function Tile({ name, photo = '', stream, isMirrored = false, onExpand }: TileProps) {
  // The tile takes 13 percent of the window's height, held between 52 and 110. A window 800 high
  // gives 104; one 1000 high would give 130 and gets 110.
  const height = within(0.13 * useWindowSize().height, 52, 110);
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(onExpand ? 'Развернуть звонок' : 'Развернуть звонок можно после открытия')}
      disabled={!onExpand}
      onPress={onExpand}
      style={[styles.tile, { height }]}
    >
      {stream ? (
        <StreamView stream={stream} isMirrored={isMirrored} style={StyleSheet.absoluteFill} />
      ) : (
        <CallAvatar name={name} photo={photo} size={40} halo={44} />
      )}
      <SectionText matchIos numberOfLines={1} style={styles.name}>
        {name}
      </SectionText>
      {onExpand && (
        <View style={styles.corner}>
          <Icon name="fullscreen" size={16} color={callColors.ink} />
        </View>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  tiles: { flexDirection: 'row', gap: 8 },
  tile: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    overflow: 'hidden',
    borderRadius: 12,
    backgroundColor: callColors.veil,
  },
  name: {
    position: 'absolute',
    left: 6,
    bottom: 4,
    maxWidth: '80%',
    paddingHorizontal: 6,
    borderRadius: 8,
    overflow: 'hidden',
    fontSize: 12,
    lineHeight: 17,
    color: callColors.ink,
    backgroundColor: callColors.veil,
  },
  corner: { position: 'absolute', top: 6, right: 6 },
});
