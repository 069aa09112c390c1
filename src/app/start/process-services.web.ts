import { isApplePhone } from '@/platform/apple-phone.web';
import { isFirstVisit } from '@/platform/first-visit';
import { fetchMissedPictures } from '@/platform/missed-pictures.web';
import { lookForProfileAhead } from './somebody-new';
import { loadStoredLook } from './stored-look';

/**
 * A browser does nothing for the app while it isn't open: the services come with the whole app. It opens its stores,
 * though, and reads what the first page waits for, while the rest of the script still begins.
 */
export function provideProcessServices(): void {
  fetchMissedPictures();
  // For a field with small letters it would enlarge the page, and leave it so. People's fingers still can.
  if (isApplePhone()) document.querySelector<HTMLMetaElement>('meta[name=viewport]')!.content += ', maximum-scale=1';
  if (isFirstVisit()) return;
  lookForProfileAhead();
  void loadStoredLook();
}
