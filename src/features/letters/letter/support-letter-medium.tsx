/*
 * Draws one attachment of a support letter with its save control below. Content picks the view by
 * the kind of the item, and a picture or film calls onView when pressed, which leaves the full
 * view to the caller.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenMedium } from '@/chat/letters/letter-media';
import { t } from '@/core/i18n/language';
import { isEnvelopeReel } from '@/model/letters/social-bundle';
import { NativeVideo } from '@/screens/media/video/native-video';
import { Icon } from '@/ui/kit/icons/icon';
import { EnvelopeMediaFrame } from '../look/media-frame';
import { LetterPicture } from '../together/letter-picture';
import { LetterSound } from '../together/letter-sound';
import { EnvelopeMediaPlayer } from '../together/media-player';
import { PaperNote } from '../together/paper-note';
import { SaveMedium } from '../together/saving';

/** A medium of a letter that somebody reads alone. */
export function SupportLetterMedium({ item, onView }: { item: OpenMedium; onView: () => void }) {
  return (
    <View>
      <Content item={item} onView={onView} />
      <SaveMedium item={item} />
    </View>
  );
}

function Content({ item, onView }: { item: OpenMedium; onView: () => void }) {
  // Asked before the kind, so that a reel gets its own player whatever kind it has, and never
  // calls onView.
  if (isEnvelopeReel(item)) return <EnvelopeMediaPlayer item={item} />;
  switch (item.kind) {
    case 'image':
      return <LetterPicture item={item} onPress={onView} />;
    case 'video':
      return <Film item={item} onPress={onView} />;
    case 'audio':
      return <LetterSound {...item} />;
    case 'file':
      return <PaperNote>{item.name}</PaperNote>;
  }
}

/** Its first moment. */
function Film({ item, onPress }: { item: OpenMedium; onPress: () => void }) {
  return (
    <EnvelopeMediaFrame>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Просмотр видео')}
        onPress={onPress}
        style={styles.film}
      >
        <NativeVideo uri={item.uri} preview />
        <View style={styles.play}>
          <Icon name="play" size={30} color="#ffffff" />
        </View>
      </Pressable>
    </EnvelopeMediaFrame>
  );
}

/**
 * The play mark lets touches through to the Pressable around it. Its radius makes it a circle: an
 * icon of 30 with 14 of padding on both sides is 58 wide, and half of that is 29.
 */
const styles = StyleSheet.create({
  film: { height: 240, alignItems: 'center', justifyContent: 'center' },
  play: { padding: 14, borderRadius: 29, backgroundColor: '#00000073', pointerEvents: 'none' },
});
