/*
 * Gives a bubble its look in the chosen aura and paints it. The hook turns the preference into a
 * style, and the surface draws that style as two stacked gradients, a fill and a white light, with
 * edges on top if wanted. The surface fills its parent absolutely, so it has to come before the
 * content to lie beneath it.
 */
import { useId, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { Defs, LinearGradient, RadialGradient, Rect, Stop, Svg } from 'react-native-svg';
import { chatAuraPreference, watchChatAuraPreference } from '@/ui/theme/chat-aura-preference';
import { type ChatAuraStyle, chatAuraStyle } from '@/ui/theme/chat-auras';
import { memo } from '@/ui/theme/look';
import { themePreference } from '@/ui/theme/theme-preference';

/** How bubbles of this side look in the chosen aura. */
export function useChatAuraStyle(own: boolean): ChatAuraStyle {
  // Subscribes to the aura alone; the theme is merely read at each render.
  const aura = useSyncExternalStore(watchChatAuraPreference, chatAuraPreference);
  return chatAuraStyle(aura, themePreference(), own);
}

/**
 * A bottom corner that is left out takes `borderRadius`.
 */
export type Corners = { borderRadius: number; borderBottomLeftRadius?: number; borderBottomRightRadius?: number };

/**
 * `outline` is on unless turned off, and governs the inner edge as well as the outer one.
 */
type ChatAuraSurfaceProps = { aura: ChatAuraStyle; corners: Corners; outline?: boolean };

/** Fills a bubble below its content; the classic aura has none. */
export const ChatAuraSurface = memo(function ChatAuraSurface({ aura, corners, outline = true }: ChatAuraSurfaceProps) {
  // A reference inside a drawing may hold no colon.
  const id = `aura-${useId().replace(/\W/g, '')}`;
  // Has to stay after `useId`, since hooks must run in the same order at every render, also when
  // the aura changes to or from classic.
  if (aura.id === 'classic') return null;
  const isSatin = aura.id === 'satin';
  const diagonal = { x1: '0%', y1: '0%', x2: '100%', y2: '100%' };
  // The centre for `soft-light` is at 106 percent, just under the bottom edge, so its light rises
  // from below. The others but satin are lit from near the top. Satin ignores this and uses a
  // diagonal band, brightest at 32 percent and gone by 68.
  const glow = aura.id === 'soft-light' ? { cx: '72%', cy: '106%', r: '78%' } : { cx: '45%', cy: '4%', r: '100%' };
  // The light is painted after the fill and is see-through, so the fill's colours show beneath it.
  // Both ids carry this bubble's own prefix, as on the web they are shared by the whole page.
  return (
    <View aria-hidden style={[StyleSheet.absoluteFill, styles.surface, corners]}>
      <Svg width="100%" height="100%">
        <Defs>
          <LinearGradient id={`${id}-fill`} {...(isSatin ? diagonal : { x1: '0%', y1: '0%', x2: '0%', y2: '100%' })}>
            <Stop offset={0} stopColor={aura.from} />
            <Stop offset={0.48} stopColor={aura.middle} />
            <Stop offset={1} stopColor={aura.to} />
          </LinearGradient>
          {isSatin ? (
            <LinearGradient id={`${id}-light`} {...diagonal}>
              <Stop offset={0} stopColor="#ffffff" stopOpacity={0} />
              <Stop offset={0.32} stopColor="#ffffff" stopOpacity={aura.lightOpacity} />
              <Stop offset={0.68} stopColor="#ffffff" stopOpacity={0} />
            </LinearGradient>
          ) : (
            <RadialGradient id={`${id}-light`} {...glow}>
              <Stop offset={0} stopColor="#ffffff" stopOpacity={aura.lightOpacity} />
              <Stop offset={1} stopColor="#ffffff" stopOpacity={0} />
            </RadialGradient>
          )}
        </Defs>
        <Rect width="100%" height="100%" fill={`url(#${id}-fill)`} />
        <Rect width="100%" height="100%" fill={`url(#${id}-light)`} />
      </Svg>
      {outline && aura.id === 'embrace' && <View style={[styles.inner, corners, { borderColor: aura.innerEdge }]} />}
      {outline && (
        <View style={[StyleSheet.absoluteFill, corners, { borderWidth: aura.edgeWidth, borderColor: aura.edge }]} />
      )}
    </View>
  );
});

/**
 * `inner` is inset by 1 on all sides, which places it within the outer edge. The surface takes no
 * touches, so they reach the bubble.
 */
const styles = StyleSheet.create({
  surface: { overflow: 'hidden', pointerEvents: 'none' },
  inner: { position: 'absolute', top: 1, left: 1, right: 1, bottom: 1, borderWidth: 1 },
});
