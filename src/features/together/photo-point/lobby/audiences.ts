/*
 * Gives each audience its label and icon, in the order in which the lobby lists them, and finds
 * the photo that stands for a recipient.
 */
import type { TogetherSource } from '../../recipients/sources';
import type { PhotoPointIconName } from '../look/icon';
import type { Audience } from '../looks/page-looks';

export const audiences: { readonly [audience in Audience]: { label: string; icon: PhotoPointIconName } } = {
  one: { label: 'Одному человеку', icon: 'person' },
  group: { label: 'Группе', icon: 'people' },
  many: { label: 'Нескольким людям', icon: 'many' },
};

/**
 * Undefined when no participant has the key in `chat.peer`.
 */
export const photoOfSource = ({ chat, participants }: TogetherSource) =>
  participants.find(({ publicKey }) => publicKey === chat.peer)?.photo;
