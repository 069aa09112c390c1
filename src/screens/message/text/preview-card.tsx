/*
 * Shows a card with host, title, description and picture below a message, once a preview of its
 * address is known. The outer component asks through a cache that all cards share, and draws
 * nothing until an answer with a preview has come. The card takes presses as a link in the text
 * does: a tap opens the address, or acts on the message while messages are being selected, and a
 * long press is for the message.
 */
import { useEffect, useState } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { useMessenger } from '@/screens/shell/messenger-context';
import { linkProps } from '@/ui/kit/controls/link-props';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { chooseWebLink } from '../links/open-web-link';
import type { LinkPreview } from './link-preview';
import { useLinkPress } from './link-text';
import { createPreviewCache } from './preview-cache';

/**
 * Outside the components, so that a message which is drawn anew finds the earlier answer instead
 * of asking again.
 */
const previews = createPreviewCache();

/** What stands behind an address, as soon as the server has told it. Another address needs another React key. */
export function MessageLinkPreview({ url }: { url: string }) {
  const { hub, isOnline } = useMessenger(({ hub }) => ({ hub, isOnline: hub?.server === 'online' }));
  const owner = hub?.publicKey ?? '';
  const [found, setFound] = useState<{ owner: string; preview: LinkPreview | null }>();
  useEffect(() => {
    // Offline nothing is asked, but a card that was found before stays. The effect runs again when
    // the connection is back.
    if (!isOnline || !hub) return;
    let isCurrent = true;
    // `get` gives null instead of failing, so there is no error to catch here.
    void previews
      .get(owner, url, () => hub.linkPreview(url))
      .then(preview => {
        // A null leaves the state alone: a card already on screen doesn't vanish because a later
        // question brought nothing.
        if (isCurrent && preview) setFound({ owner, preview });
      });
    return () => {
      // A question can't be called back, but an answer that comes after a change of profile or
      // address, or after unmounting, is ignored.
      isCurrent = false;
    };
  }, [hub, owner, url, isOnline]);
  // The state outlives a change of profile until the next answer. Comparing the owner hides the
  // preview that another profile had asked for.
  return found?.preview && found.owner === owner ? <PreviewCard preview={found.preview} /> : null;
}

function PreviewCard({ preview: { url, title, description, image } }: { preview: LinkPreview }) {
  const press = useLinkPress();
  // Becomes false when the picture can't be loaded: the card then shrinks to its words instead of
  // keeping an empty area.
  const [hasPicture, setHasPicture] = useState(!!image);
  const host = new URL(url).hostname;
  return (
    <Pressable
      {...linkProps(() => chooseWebLink(url))}
      accessibilityLabel={title || host}
      onPressIn={press.begin}
      onLongPress={press.hold}
      onPress={event => press.tap(event, url)}
      style={looks.card}
    >
      {hasPicture && (
        <Image source={{ uri: image }} resizeMode="cover" onError={() => setHasPicture(false)} style={styles.picture} />
      )}
      <View style={styles.words}>
        <SectionText style={{ fontSize: chatUiSize(12), color: colors.blue }}>{host}</SectionText>
        {title !== '' && (
          <SectionText numberOfLines={2} style={[styles.title, { color: colors.ink }]}>
            {title}
          </SectionText>
        )}
        {description !== '' && (
          <SectionText numberOfLines={3} style={{ fontSize: chatUiSize(13), color: colors.muted }}>
            {description}
          </SectionText>
        )}
      </View>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  card: {
    maxWidth: '100%',
    marginTop: chatUiSize(6),
    borderLeftWidth: chatUiSize(3),
    borderLeftColor: colors.blue,
    borderRadius: chatUiSize(8),
    backgroundColor: colors.blueLight,
    overflow: 'hidden',
  },
}));

const styles = StyleSheet.create({
  picture: { width: '100%', height: chatUiSize(132) },
  words: { gap: chatUiSize(2), paddingHorizontal: chatUiSize(10), paddingVertical: chatUiSize(7) },
  title: { fontSize: chatUiSize(15), fontWeight: '600' },
});
