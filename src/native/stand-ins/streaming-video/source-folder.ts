export const SOURCE_GONE = 'Исходное видео больше не хранится. Выберите его ещё раз.';

/** Where picked videos wait to be encoded. It lies outside of `files`, where one long write holds up all others. */
export const SOURCES = 'video-sources';

export const sourceFolder = async () =>
  (await navigator.storage.getDirectory()).getDirectoryHandle(SOURCES, { create: true });
