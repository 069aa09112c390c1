/*
 * Shows a photo or video that has yet to be sent, straight from its local file. An image is drawn
 * at once; a video becomes either a still with a mark, or a still with a button whose first press
 * brings up the player. After that the button works through the player's own toggle, and the
 * player reports back whether it is playing, so the icon follows the player and not the press.
 */
import { useRef, useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { IconButton } from '@/ui/kit/icons/icon-button';
import type { Medium } from './medium';
import { SeenVideo } from './seen-video';
import { VideoMark } from './video-mark';

type OwnMediumProps = {
  medium: Medium;
  /** Of a video too there is only a picture. */
  isStill?: boolean;
};

/** Fills its container with what is about to be sent. A video plays right there, as long as it is seen. */
export function OwnMedium({ medium: { meta, uri }, isStill = false }: OwnMediumProps) {
  const still = meta.delivery?.preview;
  if (meta.kind === 'image') return <LocalPicture uri={uri} label={meta.name} />;
  // With the uri as key, another file gets a fresh component that starts closed, instead of
  // inheriting the open player of the one before.
  if (!isStill) return <VideoInPlace key={uri} uri={uri} still={still} />;
  return (
    <View style={styles.video}>
      {still && <Image source={{ uri: still }} resizeMode="cover" style={StyleSheet.absoluteFill} />}
      <VideoMark />
    </View>
  );
}

function VideoInPlace({ uri, still }: { uri: string; still: string | undefined }) {
  const [isOpen, setOpen] = useState(false);
  const [isPlaying, setPlaying] = useState(false);
  // Null until something fills it; a press then does nothing, thanks to the optional call.
  const toggle = useRef<(() => void) | null>(null);
  // Closing unmounts the player, which may then report nothing more, so isPlaying is reset here as
  // well: otherwise the button could be left showing a pause.
  const close = () => {
    setOpen(false);
    setPlaying(false);
  };
  return (
    <View style={styles.video}>
      {still && <Image source={{ uri: still }} resizeMode="cover" style={StyleSheet.absoluteFill} />}
      {isOpen && (
        <SeenVideo
          uri={uri}
          inline
          autoPlay
          contentFit="cover"
          toggleRef={toggle}
          onPlayingChange={setPlaying}
          onDeactivate={close}
        />
      )}
      <IconButton
        icon={isPlaying ? 'pause' : 'play'}
        color="#ffffff"
        label={t(isPlaying ? 'Пауза' : 'Воспроизвести видео')}
        onPress={() => (isOpen ? toggle.current?.() : setOpen(true))}
        style={styles.button}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  video: { flex: 1, alignItems: 'center', justifyContent: 'center', backgroundColor: '#161515' },
  button: { borderRadius: 22, backgroundColor: '#00000073' },
});
