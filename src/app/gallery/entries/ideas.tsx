/*
 * Shows two views of letter ideas over one small fixed catalogue. NativeIdeaGallery receives the
 * catalogue as a prop, while MailboxPartnerIdeas is drawn inside a MessengerProvider whose api
 * answers from the same object.
 */
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { type IdeaCatalog, newIdea } from '@/features/letters/ideas/catalogue';
import { NativeIdeaGallery } from '@/features/letters/ideas/gallery';
import { MailboxPartnerIdeas } from '@/features/letters/ideas/partner-ideas';
import { InsetsProvider } from '@/platform/window-frame';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import type { GalleryEntry } from '../entries';

/**
 * The place number drives the varying fields: idea(2, …) passes an id of thirty-two 2s, falls in
 * 'At home', lists no countries and has amount 20. Keep place to one digit, or the id grows past
 * 32 characters.
 */
const idea = (place: number, title: string, text: string) => ({
  ...newIdea('eea', String(place).repeat(32)),
  title,
  text,
  category: place % 2 ? 'Travel' : 'At home',
  countries: place === 1 ? ['DE', 'IT'] : [],
  partner: 'The Pier',
  url: 'https://pier.example/',
  amount: 10 * place,
});

const catalog: IdeaCatalog = {
  model: 'eea',
  settings: {
    intro: 'Little things for big moments.',
    layout: 'grid',
    allowLinks: true,
    confirmLinks: true,
    countryFilters: true,
  },
  items: [
    {
      ...idea(1, 'A day by the sea', 'Two tickets, one flask of tea, and no plan at all.'),
      motif: 'journey',
      featured: true,
    },
    { ...idea(2, 'A film for two', 'Choose one that neither of you has seen, and make popcorn.'), motif: 'spark' },
    { ...idea(3, 'Cups from the potter', 'Each has its fault, and that is why they are yours.'), motif: 'heart' },
  ],
};

/**
 * An id that matches no item finds undefined, and spreading that adds nothing, so the answer is
 * just { kinds: [kind] }.
 */
const api = {
  envelopeIdeas: async () => catalog,
  envelopeIdea: async (kind: string, id: string) => ({ ...catalog.items.find(each => each.id === id), kinds: [kind] }),
};
/**
 * The double cast is needed because this hub carries only api and calls; anything else read from
 * it is undefined at run time.
 */
const messenger = createMessengerSource({ hub: { api, calls: {} } as unknown as Messenger });

export const entry: GalleryEntry = {
  title: 'Ideas for letters',
  draw: () => (
    <MessengerProvider value={messenger}>
      <InsetsProvider>
        <MailboxPartnerIdeas kind="together" onSelect={() => {}} />
        <NativeIdeaGallery catalog={catalog} busy={false} onSelect={() => {}} />
      </InsetsProvider>
    </MessengerProvider>
  ),
};
