import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useHub } from '@/screens/shell/messenger-context';
import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { PlainView } from '@/ui/kit/light/plain-view';
import { CancelBackgroundHold } from '@/ui/kit/people/background-hold';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { themePreference } from '@/ui/theme/theme-preference';
import { GivingWay } from '../glass/giving-way';
import { ChatGlassScene } from '../glass/glass-scene';
import type { ChatGlass } from '../glass/use-scroll-glass';
import { useBackgroundHold } from './background-hold';
import { ChatWallpaperEditor } from './wallpaper-editor';
import { readChatWallpaper, type WallpaperScope, watchChatWallpapers } from './wallpaper-store';

const builtIn = require('../../../../assets/chat-wallpaper-family-v2/chat-wallpaper-family-v2.png');

/** What was shown last: a chat that is opened again has its picture at once. */
const lastShown = new Map<string, string>();
const MOST_REMEMBERED = 12;

function remember(key: string, picture: string): void {
  lastShown.delete(key);
  lastShown.set(key, picture);
  if (lastShown.size > MOST_REMEMBERED) lastShown.delete(lastShown.keys().next().value!);
}

/** The chat's own wallpaper, else that of all chats; the empty text for the built-in one. */
function useWallpaper(owner: string | undefined, scope: WallpaperScope, shared: string | undefined) {
  const key = `${owner}:${scope}`;
  const [shown, setShown] = useState(() => lastShown.get(key) ?? lastShown.get(`${owner}:default`) ?? '');
  useEffect(() => {
    if (!owner) return setShown('');
    let latest = 0;
    const load = async () => {
      const own = ++latest;
      const [general, special] = await Promise.all([
        readChatWallpaper(owner, 'default'),
        shared ?? readChatWallpaper(owner, scope),
      ]).catch(() => ['', '']);
      if (own !== latest) return;
      const picture = special || general || '';
      remember(`${owner}:default`, general ?? '');
      remember(key, picture);
      setShown(picture);
    };
    void load();
    const stop = watchChatWallpapers(() => void load());
    return () => {
      latest = -1;
      stop();
    };
  }, [owner, scope, shared, key]);
  return shown;
}

type ChatWallpaperAreaProps = {
  /** The chat's bars, drawn above everything else. */
  children?: ReactNode;
  /** The timeline, which lies behind the bars. */
  backdrop: ReactNode;
  /** How high the header is: the timeline disappears behind the wallpaper there, unless the header gives way. */
  topCoverHeight: number;
  glass: ChatGlass;
  scope: WallpaperScope;
  /** Of a group: it takes the place of the stored one. */
  shared?: string;
  /** Whoever holds the background may choose another picture. */
  canEdit?: boolean;
  /** Of a group: takes the chosen picture, which isn't stored here then. */
  onChanged?: (picture: string) => Promise<void>;
  /** Something covers the chat, other than the choice of its wallpaper. */
  blocked?: boolean;
};

/** What a chat stands on. */
export function ChatWallpaperArea({
  children,
  backdrop,
  topCoverHeight,
  glass,
  scope,
  shared,
  canEdit = true,
  onChanged,
  blocked = false,
}: ChatWallpaperAreaProps) {
  const owner = useHub(hub => hub?.publicKey);
  const wallpaper = useWallpaper(owner, scope, shared);
  const picture = wallpaper || builtIn;
  const isDimmed = themePreference() === 'dark' && !wallpaper;
  const [isEditing, setEditing] = useState(false);
  const { cancel, handlers } = useBackgroundHold(() => setEditing(canEdit && !blocked && owner !== undefined));
  useEffect(() => {
    if (!blocked) return;
    cancel();
    setEditing(false);
  }, [blocked, cancel]);
  const [height, setHeight] = useState(0);
  return (
    <View
      style={styles.area}
      onLayout={({ nativeEvent: { layout } }) =>
        setHeight(known => (Math.abs(known - layout.height) < 0.5 ? known : layout.height))
      }
    >
      <ChatGlassScene
        backdrop={
          <CancelBackgroundHold.Provider value={cancel}>
            <FillingPicture uri={picture} />
            {isDimmed && <View style={styles.veil} />}
            <View {...handlers} style={styles.backdrop}>
              {backdrop}
            </View>
            <TopCover picture={picture} isDimmed={isDimmed} height={topCoverHeight} areaHeight={height} glass={glass} />
          </CancelBackgroundHold.Provider>
        }
      >
        {children}
      </ChatGlassScene>
      {owner && (
        <SequencedModal visible={isEditing} transparent animationType="fade" onRequestClose={() => setEditing(false)}>
          <View style={styles.window}>
            <ChatWallpaperEditor owner={owner} scope={scope} onChanged={onChanged} onClose={() => setEditing(false)} />
          </View>
        </SequencedModal>
      )}
    </View>
  );
}

type TopCoverProps = {
  picture: string | number;
  isDimmed: boolean;
  height: number;
  areaHeight: number;
  glass: ChatGlass;
};

/** The top of the wallpaper once more, over the timeline. */
function TopCover({ picture, isDimmed, height, areaHeight, glass }: TopCoverProps) {
  if (!areaHeight) return null;
  return (
    <GivingWay aria-hidden glass={glass} when="isActive" style={[styles.cover, { height }]}>
      <PlainView style={{ height: areaHeight }}>
        <FillingPicture uri={picture} />
      </PlainView>
      {isDimmed && <View style={styles.veil} />}
    </GivingWay>
  );
}

const styles = StyleSheet.create({
  backdrop: { flex: 1, minHeight: 0 },
  window: { flex: 1, justifyContent: 'center', padding: uiSize(20), backgroundColor: '#102f4b66' },
  area: { flex: 1, minHeight: 0, backgroundColor: '#35556e' },
  /** Over the built-in picture, which is bright, in the dark theme. */
  veil: { position: 'absolute', inset: 0, backgroundColor: '#0d161fd9', pointerEvents: 'none' },
  cover: { position: 'absolute', top: 0, left: 0, right: 0, overflow: 'hidden', pointerEvents: 'none' },
});
