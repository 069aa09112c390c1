import type { MediaPicker, PickedMedia } from './media-picker';

/** What a test's person chooses next, once; and what the pickers were asked for. */
export const pickedNext: { media: PickedMedia[]; asked: unknown[] } = { media: [], asked: [] };

const choose = async (...asked: unknown[]) => {
  pickedNext.asked.push(asked);
  return pickedNext.media.splice(0);
};

export const mediaPicker: MediaPicker = {
  pickFiles: choice => choose('files', choice),
  pickFromLibrary: (kind, most) => choose('library', kind, most),
  takePhoto: () => choose('camera'),
  takenSince: async () => [],
  takeVideo: () => choose('camera', 'video'),
};
