import { keyValueStore } from '@/platform/key-value-store';
import { mediaPicker, type PickedMedia } from '@/platform/media-picker';

const keyOf = (mailbox: string) => `rivu.taking-photo.v1:${mailbox}`;

/** Lets people take a photo for a letter. The phone may end the app to make room for its camera: see `photoLeftFor`. */
export async function takePhotoFor(mailbox: string): Promise<PickedMedia[]> {
  // Not awaited: a browser opens its picker within the press alone. Without the note the photo is only less safe.
  const noted = keyValueStore.setItem(keyOf(mailbox), String(Date.now())).catch(() => {});
  try {
    return await mediaPicker.takePhoto();
  } finally {
    await noted;
    await keyValueStore.removeItem(keyOf(mailbox));
  }
}

/** The photo that was taken for a mailbox while the app was gone, once. */
export async function photoLeftFor(mailbox: string): Promise<PickedMedia[]> {
  const since = await keyValueStore.getItem(keyOf(mailbox));
  if (since === null) return [];
  await keyValueStore.removeItem(keyOf(mailbox));
  return mediaPicker.photoLeft(Number(since));
}
