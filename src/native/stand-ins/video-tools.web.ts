// What is needed to read and write videos, loaded in one piece with the first of them. Nothing else in the page may
// import these packages for more than their types: what two such pieces share, the bundler loads with the start of the
// app. A worker has a copy of its own.
export { registerAacEncoder } from '@mediabunny/aac-encoder';
export {
  ALL_FORMATS,
  AudioBufferSource,
  BlobSource,
  BufferTarget,
  Conversion,
  CustomSource,
  canEncodeAudio,
  Input,
  Mp4OutputFormat,
  Output,
  Quality,
} from 'mediabunny';
