import { usePart } from '@/basics/use-part';
import { type SocialRuntimeState, socialRuntime } from './social-runtime';

/**
 * The letters of the open profile. With `select` the screen is drawn again only when what that reads has changed:
 * `useSocialRuntime(({ envelopeCounts }) => envelopeCounts.get(peer))`.
 */
export function useSocialRuntime(): SocialRuntimeState;
export function useSocialRuntime<Part>(select: (letters: SocialRuntimeState) => Part): Part;
export function useSocialRuntime(select: (letters: SocialRuntimeState) => unknown = letters => letters): unknown {
  return usePart(socialRuntime, select);
}
