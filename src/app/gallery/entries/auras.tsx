/*
 * Draws each chat aura as two sample bubbles, incoming and then outgoing, for the theme preference
 * in use. The entry resolves an aura's style by theme and direction and hands it to the bubble,
 * which paints a gradient under the text. The incoming bubble carries the aura's name, the
 * outgoing one its description.
 */
import { View } from 'react-native';
import { Defs, LinearGradient, Rect, Stop, Svg } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { AppText } from '@/ui/kit/text/app-text';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { type ChatAuraStyle, chatAuraStyle, chatAuras } from '@/ui/theme/chat-auras';
import { themePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

function Bubble({ aura, text, isOutgoing }: { aura: ChatAuraStyle; text: string; isOutgoing: boolean }) {
  // The fill finds its gradient by this id. Both bubbles of an aura are on the page at once, so
  // the direction is part of it.
  const gradient = `${aura.id}-${isOutgoing}`;
  const radius = chatUiSize(aura.radius);
  // The drawing is twice the bubble's size and the gradient ends halfway across it, so the last
  // colour is reached near the bubble's bottom right corner. `overflow` cuts off the rest. The
  // computed radius key overrides the common radius for one bottom corner: right when outgoing,
  // left when incoming.
  return (
    <View
      style={{
        alignSelf: isOutgoing ? 'flex-end' : 'flex-start',
        maxWidth: '85%',
        overflow: 'hidden',
        paddingHorizontal: chatUiSize(12 + aura.insetHorizontal),
        paddingVertical: chatUiSize(8 + aura.insetVertical),
        backgroundColor: aura.fill,
        borderColor: aura.edge,
        borderWidth: aura.edgeWidth,
        borderRadius: radius,
        [isOutgoing ? 'borderBottomRightRadius' : 'borderBottomLeftRadius']: chatUiSize(aura.tail),
        boxShadow: aura.shadow,
      }}
    >
      <Svg style={{ position: 'absolute', top: 0, left: 0 }} width="200%" height="200%">
        <Defs>
          <LinearGradient id={gradient} x1="0%" y1="0%" x2="50%" y2="50%">
            <Stop offset={0} stopColor={aura.from} />
            <Stop offset={0.5} stopColor={aura.middle} />
            <Stop offset={1} stopColor={aura.to} />
          </LinearGradient>
        </Defs>
        <Rect width="100%" height="100%" fill={`url(#${gradient})`} />
      </Svg>
      <AppText style={{ color: colors.ink, fontSize: chatUiSize(15), lineHeight: chatUiSize(21) }}>{text}</AppText>
    </View>
  );
}

export const entry: GalleryEntry = {
  title: 'Chat auras',
  draw: () => (
    <View style={{ gap: chatUiSize(8) }}>
      {chatAuras.map(({ id, name, description }) =>
        [false, true].map(isOutgoing => (
          <Bubble
            key={`${id} ${isOutgoing}`}
            aura={chatAuraStyle(id, themePreference(), isOutgoing)}
            text={t(isOutgoing ? description : name)}
            isOutgoing={isOutgoing}
          />
        )),
      )}
    </View>
  ),
};
