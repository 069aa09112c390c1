import type { IncomingLinks } from './incoming-links';

/** The page that a link opens stands for the app: it hands over what its address carries, once. */
function takeLink(): string | null {
  const { hash, href, pathname, search } = location;
  if (!/^#(invite|contact|access)=/.test(hash)) return null;
  // The address stays in the browser's history, and goes along when somebody copies it.
  history.replaceState(history.state, '', pathname + search);
  return hash.startsWith('#invite=') ? `rivu://invite${hash}` : href;
}

export const incomingLinks: IncomingLinks = {
  async first(keep) {
    const link = takeLink();
    if (link) await keep(link);
  },
  watch(listener) {
    const take = () => {
      const link = takeLink();
      if (link) listener(link);
    };
    addEventListener('hashchange', take);
    return () => removeEventListener('hashchange', take);
  },
  origin: () => location.origin,
};
