/*
 * Lays out the photos of one album in rows, with their captions, retry content and footer below.
 * Each message is first paired with its bindings; these tiles are then put into places, where a
 * photo that hasn't come is undefined, and the places are cut into rows. As long as there are more
 * places than photos, a timer draws the album again, since a gap ends by the clock and not by a
 * change of props.
 */
import { Fragment, type ReactNode, useEffect, useReducer } from 'react';
import { StyleSheet, View } from 'react-native';
import { attachmentCaption } from '@/core/formats/attachment';
import { comingLeft, imageAlbumPlaces, imageAlbumRows } from '@/core/formats/image-album';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import type { AlbumTileBindings } from '../bubble/bubble-props';
import { MessageInteraction } from '../press/message-interaction';
import { linkedText } from '../text/link-text';
import { AlbumTile } from './album-tile';

type ImageAlbumProps = {
  /** One to ten, in their order. */
  messages: readonly AnyMessage[];
  peerKey: string | undefined;
  mediaSource: ChatMediaSource | undefined;
  tileProps: ((message: AnyMessage) => AlbumTileBindings | undefined) | undefined;
  footer: ReactNode;
};

type Tile = { message: AnyMessage; bindings: AlbumTileBindings };

/** Photos that were sent together. Each is a message of its own, to open, to answer and to hold. */
export function ImageAlbum({ messages, peerKey, mediaSource, tileProps, footer }: ImageAlbumProps) {
  // A message without bindings gets an empty object, so the code below can read from it without
  // asking.
  const tiles = messages.map(message => ({ message, bindings: tileProps?.(message) ?? {} }));
  const captions = distinctCaptions(tiles);
  const places = placesOf(tiles);
  // The count itself is never read; raising it is just the way to render again.
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const isWaiting = places.length > tiles.length;
  useEffect(() => {
    // With no gap there is nothing to wait for. When the messages change, the old timer is dropped
    // and the time left is worked out anew.
    if (!isWaiting) return;
    // A photo that was given up leaves no gap.
    const timer = setTimeout(draw, comingLeft(messages));
    return () => clearTimeout(timer);
  }, [isWaiting, messages]);
  return (
    <View>
      <View style={styles.grid}>
        {rowsOf(places).map(({ start, row }) => (
          <View key={start} style={styles.row}>
            {row.map((tile, place) =>
              tile ? (
                <AlbumTile
                  key={tile.message.id}
                  message={tile.message}
                  bindings={tile.bindings}
                  peerKey={peerKey}
                  mediaSource={mediaSource}
                />
              ) : (
                // biome-ignore lint/suspicious/noArrayIndexKey: nothing but its place tells it from the others
                <View key={place} style={[styles.free, { backgroundColor: colors.blueLight }]} />
              ),
            )}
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

/** The photos in their places. One that is still on its way leaves its own free. */
function placesOf(tiles: readonly Tile[]): readonly (Tile | undefined)[] {
  const count = imageAlbumPlaces(tiles.map(({ message }) => message));
  // With no gap the photos keep the order in which they were passed, and their indexes aren't
  // looked at.
  if (count === tiles.length) return tiles;
  // With a count of 3 and photos of index 0 and 2, this gives the first tile, undefined and the
  // last tile. It relies on each message having an attachment with an album.
  return Array.from({ length: count }, (_, place) =>
    tiles.find(({ message }) => message.attachment!.album!.index === place),
  );
}

function rowsOf<Place>(places: readonly Place[]): { start: number; row: Place[] }[] {
  // Each row starts where the one before ended. Were five places split into 2 and 3, the rows
  // would start at 0 and 2 and take the slices 0 to 2 and 2 to 5. The start also serves as the
  // row's key.
  let end = 0;
  return imageAlbumRows(places.length).map(count => {
    const start = end;
    end += count;
    return { start, row: places.slice(start, end) };
  });
}

/** A caption is often repeated with every photo; it belongs to the first one. */
function distinctCaptions(tiles: readonly Tile[]): { text: string; tile: Tile }[] {
  // A map keeps the order in which keys were added, so the captions come out in the order of the
  // photos that first had them.
  const found = new Map<string, Tile>();
  for (const tile of tiles) {
    // Trimmed before it is compared: captions that differ only in spaces around them count as one,
    // and a blank one is dropped.
    const text = attachmentCaption(tile.message.attachment!)?.trim();
    if (text && !found.has(text)) found.set(text, tile);
  }
  return [...found].map(([text, tile]) => ({ text, tile }));
}

/**
 * Acts for the photo it belongs to, through the same bindings: opening or answering the words
 * opens or answers that photo.
 */
function Caption({ tile, text, number }: { tile: Tile; text: string; number: number | undefined }) {
  const { onOpen, onReply, onExit, selected = false } = tile.bindings;
  const words = (
    <SectionText style={[styles.caption, { color: colors.ink }]}>
      {number !== undefined && `${number}. `}
      {linkedText(text)}
    </SectionText>
  );
  // Without a way to open the photo, the words are plain text that doesn't react to a press.
  if (!onOpen) return words;
  return (
    <MessageInteraction onOpen={() => onOpen()} selecting={false} selected={selected} onReply={onReply} onExit={onExit}>
      {words}
    </MessageInteraction>
  );
}

/**
 * Used between rows and between the photos of a row, so the grid has even gaps.
 */
const GAP = chatUiSize(2);

const styles = StyleSheet.create({
  grid: { gap: GAP },
  row: { flexDirection: 'row', gap: GAP },
  free: { flex: 1, aspectRatio: 1 },
  caption: {
    paddingHorizontal: chatUiSize(11),
    paddingTop: chatUiSize(7),
    fontSize: chatUiSize(17),
    lineHeight: chatUiSize(23),
  },
  footer: { paddingHorizontal: chatUiSize(9), paddingVertical: chatUiSize(4) },
});
