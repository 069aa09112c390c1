import type { ConversionAudioOptions, ConversionOptions } from 'mediabunny';

/**
 * The sound of a film that is encoded anew. Safari before 26 can't decode any: there AAC, which phones record, stays as it
 * is, and a film with other sound can't be encoded.
 */
export function soundOf(wanted: ConversionAudioOptions): Pick<ConversionOptions, 'audio' | 'copy'> {
  if ('AudioDecoder' in globalThis) return { copy: false, audio: { codec: 'aac', ...wanted } };
  return { copy: { shiftTolerance: Number.POSITIVE_INFINITY }, audio: { codec: 'aac' } };
}
