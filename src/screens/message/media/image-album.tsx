import { Fragment, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { attachmentCaption } from '@/core/formats/attachment';
import { imageAlbumRows } from '@/core/formats/image-album';
import { useLanguage } from '@/core/i18n/use-language';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import type { BubbleMessage } from '../bubble/bubble-kind';
import type { AlbumTileBindings } from '../bubble/bubble-props';
import { MessageInteraction } from '../press/message-interaction';
import { MessageLinkText } from '../text/link-text';
import { AlbumTile } from './album-tile';
import type { ChatMediaSource } from './media-source';

type ImageAlbumProps = {
  /** One to ten, in their order. */
  messages: readonly BubbleMessage[];
  peerKey: string | undefined;
  mediaSource: ChatMediaSource | undefined;
  tileProps: ((message: BubbleMessage) => AlbumTileBindings | undefined) | undefined;
  footer: ReactNode;
};

type Tile = { message: BubbleMessage; bindings: AlbumTileBindings };

/** Photos that were sent together. Each is a message of its own, to open, to answer and to hold. */
export function ImageAlbum({ messages, peerKey, mediaSource, tileProps, footer }: ImageAlbumProps) {
  useLanguage();
  const tiles = messages.map(message => ({ message, bindings: tileProps?.(message) ?? {} }));
  const captions = distinctCaptions(tiles);
  return (
    <View>
      <View style={styles.grid}>
        {rowsOf(tiles).map(row => (
          <View key={row[0]!.message.id} style={styles.row}>
            {row.map(({ message, bindings }) => (
              <AlbumTile
                key={message.id}
                message={message}
                bindings={bindings}
                peerKey={peerKey}
                mediaSource={mediaSource}
              />
            ))}
          </View>
        ))}
      </View>
      {captions.map(({ text, tile }, index) => (
        <Caption key={tile.message.id} tile={tile} text={text} number={captions.length > 1 ? index + 1 : undefined} />
      ))}
      {tiles.map(({ message, bindings }) => (
        <Fragment key={message.id}>{bindings.retryContent}</Fragment>
      ))}
      <View style={styles.footer}>{footer}</View>
    </View>
  );
}

function rowsOf(tiles: readonly Tile[]): Tile[][] {
  let end = 0;
  return imageAlbumRows(tiles.length).map(count => {
    end += count;
    return tiles.slice(end - count, end);
  });
}

/** A caption is often repeated with every photo; it belongs to the first one. */
function distinctCaptions(tiles: readonly Tile[]): { text: string; tile: Tile }[] {
  const found = new Map<string, Tile>();
  for (const tile of tiles) {
    const text = attachmentCaption(tile.message.attachment!)?.trim();
    if (text && !found.has(text)) found.set(text, tile);
  }
  return [...found].map(([text, tile]) => ({ text, tile }));
}

function Caption({ tile, text, number }: { tile: Tile; text: string; number: number | undefined }) {
  const { onOpen, onReply, onExit, selected = false } = tile.bindings;
  const words = (
    <SectionText style={[styles.caption, { color: colors.ink }]}>
      {number !== undefined && `${number}. `}
      <MessageLinkText text={text} />
    </SectionText>
  );
  if (!onOpen) return words;
  return (
    <MessageInteraction onOpen={() => onOpen()} selecting={false} selected={selected} onReply={onReply} onExit={onExit}>
      {words}
    </MessageInteraction>
  );
}

const GAP = chatUiSize(2);

const styles = StyleSheet.create({
  grid: { gap: GAP },
  row: { flexDirection: 'row', gap: GAP },
  caption: {
    paddingHorizontal: chatUiSize(11),
    paddingTop: chatUiSize(7),
    fontSize: chatUiSize(17),
    lineHeight: chatUiSize(23),
    userSelect: 'none',
  },
  footer: { paddingHorizontal: chatUiSize(9), paddingVertical: chatUiSize(4) },
});
