import { keyValueStore } from '@/platform/key-value-store';
import { mediaPicker, type PickedMedia } from '@/platform/media-picker';

const keyOf = (place: string) => `rivu.taking-photo.v1:${place}`;

/**
 * Lets people take a photo, or a video, with the phone's camera app. `place` names what it is for, and whose that is: the phone
 * may end this app to make room for its camera, see `takenMeanwhile`.
 */
export async function takeFor(place: string, kind: 'photo' | 'video' = 'photo'): Promise<PickedMedia[]> {
  // Without the note the photo is only less safe.
  const noted = keyValueStore.setItem(keyOf(place), String(Date.now())).catch(() => {});
  try {
    return await (kind === 'photo' ? mediaPicker.takePhoto(noted) : mediaPicker.takeVideo(noted));
  } finally {
    await noted;
    // A note that stays only offers the photo once more.
    await keyValueStore.removeItem(keyOf(place)).catch(() => {});
  }
}

/** What was taken for a place while the app was gone, once. */
export async function takenMeanwhile(place: string): Promise<PickedMedia[]> {
  const since = await keyValueStore.getItem(keyOf(place));
  if (since === null) return [];
  await keyValueStore.removeItem(keyOf(place));
  return mediaPicker.takenSince(Number(since));
}
