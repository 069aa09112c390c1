import { type ReactNode, useEffect, useState } from 'react';
import { Animated, Image, StyleSheet, View } from 'react-native';
import { ChatGlassScene } from '@/screens/chat/glass/glass-scene';
import { useHub } from '@/screens/shell/messenger-context';
import { readChatWallpaper, type WallpaperScope, watchChatWallpapers } from './wallpaper-store';

const builtIn = require('../../../../assets/chat-wallpaper-family-v2/chat-wallpaper-family-v2.png');

/** The chat's own wallpaper, else that of all chats; undefined for the built-in one. */
function useWallpaper(scope: WallpaperScope, shared: string | undefined): string | undefined {
  const owner = useHub(hub => hub?.publicKey);
  const [shown, setShown] = useState<string>();
  useEffect(() => {
    if (!owner) return setShown(undefined);
    let latest = 0;
    const load = async () => {
      const own = ++latest;
      const [general, special] = await Promise.all([
        readChatWallpaper(owner, 'default'),
        shared ?? readChatWallpaper(owner, scope),
      ]).catch(() => ['', '']);
      if (own === latest) setShown(special || general || undefined);
    };
    void load();
    const stop = watchChatWallpapers(() => void load());
    return () => {
      latest = -1;
      stop();
    };
  }, [owner, scope, shared]);
  return shown;
}

type ChatWallpaperAreaProps = {
  /** The chat's bars, drawn above everything else. */
  children?: ReactNode;
  /** The timeline, which lies behind the bars. */
  backdrop: ReactNode;
  /** How high the header is, and how opaque: the timeline disappears behind the wallpaper there. */
  topCoverHeight: number;
  topCoverOpacity: Animated.Value | Animated.AnimatedInterpolation<number>;
  scope: WallpaperScope;
  /** Of a group: it takes the place of the stored one. */
  shared?: string;
};

/** What a chat stands on. */
export function ChatWallpaperArea({
  children,
  backdrop,
  topCoverHeight,
  topCoverOpacity,
  scope,
  shared,
}: ChatWallpaperAreaProps) {
  const wallpaper = useWallpaper(scope, shared);
  const source = wallpaper ? { uri: wallpaper } : builtIn;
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
          <>
            <Image aria-hidden source={source} resizeMode="cover" style={styles.picture} />
            {backdrop}
            <TopCover source={source} height={topCoverHeight} areaHeight={height} opacity={topCoverOpacity} />
          </>
        }
      >
        {children}
      </ChatGlassScene>
    </View>
  );
}

type TopCoverProps = {
  source: { uri: string } | number;
  height: number;
  areaHeight: number;
  opacity: ChatWallpaperAreaProps['topCoverOpacity'];
};

/** The top of the wallpaper once more, over the timeline. */
function TopCover({ source, height, areaHeight, opacity }: TopCoverProps) {
  if (!areaHeight) return null;
  return (
    <Animated.View aria-hidden style={[styles.cover, { height, opacity }]}>
      <Image source={source} resizeMode="cover" style={{ width: '100%', height: areaHeight }} />
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  area: { flex: 1, minHeight: 0, backgroundColor: '#35556e' },
  picture: { position: 'absolute', width: '100%', height: '100%', pointerEvents: 'none' },
  cover: { position: 'absolute', top: 0, left: 0, right: 0, overflow: 'hidden', pointerEvents: 'none' },
});
