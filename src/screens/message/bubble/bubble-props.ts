import type { ReactElement, ReactNode, RefCallback } from 'react';
import type { View } from 'react-native';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';

export type ReactionCount = { emoji: ReactionValue; count: number; mine: boolean; pending: boolean };

/** What a chat does with one photo of an album. */
export type AlbumTileBindings = {
  measureRef?: RefCallback<View>;
  selected?: boolean;
  /** Offers to send an unsent photo again; shown under the album. */
  retryContent?: ReactElement;
  /** Takes the place of the message's own reactions. */
  reactions?: readonly ReactionCount[];
  onReactionPress?: (emoji: ReactionValue) => void;
  /** Opens the menu of the photo; gets what shows it full screen, if anything does. */
  onOpen?: (preview?: () => void) => void;
  onReply?: () => void;
  onExit?: () => void;
  onCleanCopy?: () => void;
};

export type MessageBubbleProps = {
  /** Of an album: its head. */
  message: AnyMessage;
  /** The contact of a personal chat. */
  peerKey?: string;
  peerName?: string;
  selected?: boolean;
  authorName?: string;
  authorColor?: string;
  resolveAuthorName?: (publicKey: string) => string;
  groupReactions?: readonly ReactionCount[];
  /** Where a group's media are loaded from. */
  mediaSource?: ChatMediaSource;
  compact?: boolean;
  showDeliveryStatus?: boolean;
  onCleanCopy?: () => void;
  onAuthorPress?: () => void;
  onQuotePress?: () => void;
  onReactionPress?: (emoji: ReactionValue) => void;
  /** Takes the place of the message's body. */
  previewContent?: ReactNode;
  imageAlbum?: readonly AnyMessage[];
  albumTileProps?: (message: AnyMessage) => AlbumTileBindings | undefined;
};
