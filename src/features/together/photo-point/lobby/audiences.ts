import type { TogetherSource } from '../../recipients/sources';
import type { PhotoPointTheme } from '../look/appearance';
import type { PhotoPointIconName } from '../look/icon';

/** Who is to see the photo. */
export type Audience = 'one' | 'group' | 'many';

type AudienceRow = { label: string; icon: PhotoPointIconName; hints: { readonly [theme in PhotoPointTheme]: string } };

export const audiences: { readonly [audience in Audience]: AudienceRow } = {
  one: {
    label: 'Одному человеку',
    icon: 'person',
    hints: {
      workshop: 'Выбрать из друзей и семьи',
      lightbox: 'Например, другу или родственнику',
      tracing: 'Например, близкому или коллеге',
      field: 'Показать точку в личном чате',
    },
  },
  group: {
    label: 'Группе',
    icon: 'people',
    hints: {
      workshop: 'Например, «Семья» или «Мастерская»',
      lightbox: 'Семья, дом, близкие',
      tracing: 'Семья, дом, проект',
      field: 'В общем чате',
    },
  },
  many: {
    label: 'Нескольким людям',
    icon: 'many',
    hints: {
      workshop: 'Выбрать нескольких',
      lightbox: 'Выберите несколько контактов',
      tracing: 'Выбрать из друзей и семьи',
      field: 'Выбрать сразу несколько',
    },
  },
};

export const photoOfSource = ({ chat, participants }: TogetherSource) =>
  participants.find(({ publicKey }) => publicKey === chat.peer)?.photo;
