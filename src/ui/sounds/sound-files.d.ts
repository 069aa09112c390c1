/**
 * Types imported .mp3 and .wav files as a PackagedFile each.
 */
declare module '*.mp3' {
  const file: import('@/platform/packaged-file').PackagedFile;
  export default file;
}

declare module '*.wav' {
  const file: import('@/platform/packaged-file').PackagedFile;
  export default file;
}
