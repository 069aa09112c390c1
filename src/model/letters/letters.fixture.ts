import type { SocialLetter } from './social-letter';

export const peer = 'c'.repeat(64);

/** `id` is a hex digit: the identifier is made of it. */
export function letter(id: string, more: Partial<SocialLetter> = {}): SocialLetter {
  return {
    id: id.repeat(32),
    peer,
    from: 'me',
    title: 'For you',
    text: 'All will be well.',
    mode: 'support',
    time: 1000,
    status: 'pending',
    ...more,
  };
}
