/*
 * Draws the wide picture behind a profile, darkened towards the bottom, and tells the parent
 * whether there is one. The own picture comes from the account. That of another person comes from
 * the chat or from a common group, and the two are compared by revision. A picture from the chat
 * is first loaded as bytes and turned into a data URL. Each result is kept with its revision, so
 * an old picture is never shown for a new one.
 */
import { useEffect, useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { Defs, LinearGradient, Rect, Stop, Svg } from 'react-native-svg';
import { encodeBase64 } from '@/basics/base64';
import { modestPictureType } from '@/core/formats/profile-fields';
import { t } from '@/core/i18n/language';
import { useOwnCover } from '@/model/contacts/use-account';
import { useHub } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useGroupProfileCover } from './group-cover';

type ContactProfileCoverProps = { peer: string; onVisibleChange?: (isVisible: boolean) => void };

/** Fills its container with the wide picture that a person has behind their profile, if there is one. */
export function ContactProfileCover({ peer, onVisibleChange }: ContactProfileCoverProps) {
  const isOwn = useHub(hub => hub?.publicKey === peer);
  const own = useOwnCover();
  // Hooks must run in the same order on every render, so the choice lies in the argument and not
  // in a condition around the call.
  const received = useReceivedCover(isOwn ? '' : peer);
  const image = isOwn ? own : received;
  const isVisible = !!image;
  const tell = useSteadyHandler((isNowVisible: boolean) => onVisibleChange?.(isNowVisible));
  // Runs after the first render too, so the parent also hears that there is no picture. As a hook
  // it must stand above the early return.
  useEffect(() => tell(isVisible), [tell, isVisible]);
  if (!image) return null;
  return (
    <View style={[StyleSheet.absoluteFill, styles.layer]}>
      <Image
        source={{ uri: image }}
        accessibilityLabel={t('Обложка профиля')}
        resizeMode="cover"
        style={StyleSheet.absoluteFill}
      />
      <Svg style={styles.shade} width="100%" height="80%" aria-hidden>
        <Defs>
          <LinearGradient id="cover-shade" x1="0%" y1="0%" x2="0%" y2="100%">
            <Stop offset={0} stopColor="#10202f" stopOpacity={0} />
            <Stop offset={1} stopColor="#10202f" stopOpacity={0.65} />
          </LinearGradient>
        </Defs>
        <Rect width="100%" height="100%" fill="url(#cover-shade)" />
      </Svg>
    </View>
  );
}

/** The newest cover that came with the chat or with a common group; nobody sees that of a blocked contact. */
function useReceivedCover(peer: string): string | undefined {
  const { conversation, newest, isBlocked } = useHub(hub => {
    const conversation = hub?.dialogs.get(peer)?.conversation;
    const newest = conversation?.pendingWork().latestCover.peer;
    return { conversation, newest, isBlocked: !!hub?.blocked.has(peer) };
  });
  const inChat = newest?.profileCover;
  const inGroup = useGroupProfileCover(isBlocked ? '' : peer, inChat);
  // If the chat has revision a and the group has b, the group's counts and the file from the chat
  // isn't loaded, even while the group's image is still missing. Equal revisions leave the chat as
  // a source.
  const isReplaced = inGroup.revision !== undefined && inGroup.revision !== inChat?.revision;
  // Undefined here means that nothing is loaded from the chat, and that what was loaded before no
  // longer matches.
  const wanted = isBlocked || isReplaced || inChat?.removed ? undefined : newest;
  const revision = wanted?.profileCover?.revision;
  const [loaded, setLoaded] = useState<{ revision: string; image: string }>();
  const load = useSteadyHandler(async (isWanted: () => boolean) => {
    if (!wanted?.attachment || !conversation || revision === undefined) return;
    const { bytes } = await conversation.attachmentData(wanted);
    // The type is read from the bytes themselves. Without a known one the picture isn't shown.
    const mime = modestPictureType(bytes);
    // Asked after the wait: a slow answer for an earlier revision must not replace a newer
    // picture.
    if (mime && isWanted()) setLoaded({ revision, image: `data:${mime};base64,${encodeBase64(bytes)}` });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: all that makes it another picture
  useEffect(() => {
    let isWanted = true;
    // Without its file a cover isn't shown.
    load(() => isWanted).catch(() => {});
    return () => {
      // Each run of the effect has its own flag, so this stops only the load that it began.
      isWanted = false;
    };
  }, [load, conversation, revision]);
  // The comparison hides a loaded picture at once when its revision is replaced, removed or
  // blocked, without clearing the state. Until the new one is loaded there is no cover.
  return inGroup.image ?? (loaded && loaded.revision === revision ? loaded.image : undefined);
}

const styles = StyleSheet.create({
  layer: { overflow: 'hidden', pointerEvents: 'none' },
  shade: { position: 'absolute', left: 0, right: 0, bottom: 0 },
});
