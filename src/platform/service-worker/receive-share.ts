import { keepArrival } from './arrivals';

/** Where the browser sends what is shared into the installed app; `public/Rivu.webmanifest` names the same path and fields. */
export const SHARE_PATH = '/share';

/** Keeps what the browser's form holds. Anybody's page can send such a form: the app shows it before it sends anything. */
export async function receiveShare(form: FormData): Promise<void> {
  const texts = ['title', 'text', 'url']
    .map(name => form.get(name))
    .filter((text): text is string => typeof text === 'string' && text.trim() !== '')
    // Some apps name a page's address in the text, too.
    .filter((text, place, all) => !all.some((other, at) => other.includes(text) && (other !== text || at < place)));
  const files = form.getAll('files').filter((file): file is File => file instanceof File && file.size > 0);
  if (texts.length > 0 || files.length > 0) await keepArrival('share', { texts, files });
}
