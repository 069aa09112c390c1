import { getDocumentAsync } from 'expo-document-picker';
import { type ImagePickerResult, launchCameraAsync, launchImageLibraryAsync } from 'expo-image-picker';
import { REFUSED } from './capture-failure';
import { askPermission, type CapturePermission } from './device-permission';
import { files } from './files';
import { checkPicked } from './picked-picture';

/** `duration` in milliseconds. What the device can't tell is missing. */
export type PickedMedia = {
  uri: string;
  name: string;
  mimeType?: string;
  size?: number;
  width?: number;
  height?: number;
  duration?: number;
};

/** Told of each picture that is none, or has more points than any camera takes, when the others can be taken. */
export type OnUnusable = (name: string, reason: unknown) => void;

/**
 * The system's own pickers. An empty list: the user chose nothing. A picture comes with the type that its content has; one
 * that can't be used fails with a text for the user, unless `onUnusable` takes it.
 */
export type MediaPicker = {
  /** `types`: as "image/*", "*" + "/*" for all. The files stay where they lie, and are readable for a while. */
  pickFiles(choice: { types: readonly string[]; several: boolean; onUnusable?: OnUnusable }): Promise<PickedMedia[]>;
  /** From the photo library, where people can choose no more than `most`; a browser can't keep them from it. */
  pickFromLibrary(kind: 'image' | 'video', most: number, onUnusable?: OnUnusable): Promise<PickedMedia[]>;
  /**
   * Opens the phone's camera app for one photo, once `prepared`: the phone may then end this app at any moment. Fails with a
   * text for the user who doesn't allow it. A browser has no time to wait: it opens its picker within the press alone.
   */
  takePhoto(prepared: Promise<void>): Promise<PickedMedia[]>;
  /** What the camera app has taken since that time, if the phone had ended this one to make room for it. */
  takenSince(since: number): Promise<PickedMedia[]>;
  /** The same as `takePhoto` for a video of a minute at most. */
  takeVideo(prepared: Promise<void>): Promise<PickedMedia[]>;
};

const PLAIN = { quality: 1, exif: false, allowsEditing: false } as const;

export const mediaPicker: MediaPicker = {
  async pickFiles({ types, several, onUnusable }) {
    // The library would copy them on the thread that draws.
    const { assets } = await getDocumentAsync({ type: [...types], multiple: several, copyToCacheDirectory: false });
    const chosen = (assets ?? []).map(({ uri, name, mimeType, size }) => ({ uri, name, mimeType, size }));
    return checkPicked(chosen, onUnusable);
  },
  pickFromLibrary: async (kind, most, onUnusable) =>
    checkPicked(
      fromLibrary(
        await launchImageLibraryAsync({
          ...PLAIN,
          mediaTypes: kind === 'image' ? 'images' : 'videos',
          allowsMultipleSelection: most > 1,
          selectionLimit: most,
        }),
      ),
      onUnusable,
    ),
  async takePhoto(prepared) {
    await prepared;
    await requirePermissions('camera');
    return checkPicked(fromLibrary(await launchCameraAsync({ ...PLAIN, mediaTypes: 'images' })));
  },
  async takenSince(since) {
    // The library offers what it has lost, but only if the phone has ended no more than the screen.
    const taken = (await files.list(`${files.cache}ImagePicker`)).filter(
      ({ size, modified }) => size > 0 && modified >= since,
    );
    const newest = taken.sort((one, other) => other.modified - one.modified).slice(0, 1);
    return checkPicked(newest.map(({ uri, name, size }) => ({ uri, name, size })));
  },
  async takeVideo(prepared) {
    await prepared;
    await requirePermissions('camera', 'microphone');
    return checkPicked(fromLibrary(await launchCameraAsync({ ...PLAIN, mediaTypes: 'videos', videoMaxDuration: 60 })));
  },
};

async function requirePermissions(...kinds: readonly CapturePermission[]): Promise<void> {
  for (const kind of kinds) {
    if (!(await askPermission(kind))) throw new Error(REFUSED[kind]);
  }
}

function fromLibrary({ assets }: ImagePickerResult): PickedMedia[] {
  return (assets ?? []).map(({ uri, fileName, mimeType, fileSize, width, height, duration }) => ({
    uri,
    name: fileName ?? uri.split('/').at(-1) ?? '',
    mimeType,
    size: fileSize,
    width,
    height,
    duration: duration ?? undefined,
  }));
}
