import { addressOfPicked } from './file-content';
import type { MediaPicker, OnUnusable, PickedMedia } from './media-picker';
import { checkPicked } from './picked-picture';

/** Must run within the press that asked for it, or the browser shows nothing. */
function choose(
  accept: string,
  { several = false, camera, onUnusable }: { several?: boolean; camera?: 'environment'; onUnusable?: OnUnusable } = {},
): Promise<PickedMedia[]> {
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = accept;
  input.multiple = several;
  if (camera) input.capture = camera;
  input.hidden = true;
  // Outside the page, some browsers forget it before people have chosen.
  document.body.append(input);
  const chosen = new Promise<PickedMedia[]>(resolve => {
    input.addEventListener('cancel', () => resolve([]));
    input.addEventListener('change', () => {
      resolve(
        [...(input.files ?? [])].map(file => ({
          uri: addressOfPicked(file),
          name: file.name,
          mimeType: file.type || undefined,
          size: file.size,
        })),
      );
    });
  });
  input.click();
  return chosen.finally(() => input.remove()).then(chosen => checkPicked(chosen, onUnusable));
}

export const mediaPicker: MediaPicker = {
  pickFiles: ({ types, ...choice }) => choose(types.includes('*/*') ? '' : types.join(), choice),
  pickFromLibrary: (kind, most, onUnusable) => choose(`${kind}/*`, { several: most > 1, onUnusable }),
  takePhoto: () => choose('image/*', { camera: 'environment' }),
  takenSince: async () => [],
  takeVideo: () => choose('video/*', { camera: 'environment' }),
};
