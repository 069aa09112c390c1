import type { ContactInvitation } from './invitation';
import type { ServerAccess } from './server-access';

/** The link that the app was started with: at most one of these. */
export type Launch = { contact?: ContactInvitation; access?: ServerAccess; error?: string };

/** An app isn't started by a page's address: links are pasted into it. */
export function readLaunch(): Launch {
  return {};
}

export function clearLaunch(): void {}

export function webOrigin(): string | undefined {
  return undefined;
}
