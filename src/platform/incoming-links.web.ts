import type { IncomingLinks } from './incoming-links';

/** The page that an installation link opens stands for the app: it hands over the invitation of its address, once. */
function takeInvitation(): string | null {
  const { hash, pathname, search } = location;
  if (!hash.startsWith('#invite=')) return null;
  // The address stays in the browser's history, and goes along when somebody copies it.
  history.replaceState(history.state, '', pathname + search);
  return `rivu://invite${hash}`;
}

export const incomingLinks: IncomingLinks = {
  first: async () => takeInvitation(),
  watch(listener) {
    const take = () => {
      const link = takeInvitation();
      if (link) listener(link);
    };
    addEventListener('hashchange', take);
    return () => removeEventListener('hashchange', take);
  },
};
