import { incomingLinks } from '@/platform/incoming-links';
import { type ContactInvitation, parseInvitation } from './invitation';
import { parseAccessLink, type ServerAccess, serverOrigin } from './server-access';

/** What the link holds that has opened the app: at most one of these. */
export type Launch = { contact?: ContactInvitation; access?: ServerAccess; error?: string };

export function readLaunch(link: string | null): Launch {
  if (link === null) return {};
  try {
    return link.includes('#contact=') ? { contact: parseInvitation(link) } : { access: parseAccessLink(link) };
  } catch (failure) {
    return { error: (failure as Error).message };
  }
}

/** Where links to the app begin, when it runs as a page. */
export function webOrigin(): string | undefined {
  try {
    const origin = incomingLinks.origin();
    return origin && serverOrigin(origin);
  } catch {
    // Links can't lead to a page without https.
    return undefined;
  }
}
