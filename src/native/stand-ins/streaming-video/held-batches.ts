import type { HeldBatch } from '../../streaming-video';
import type { SealedSegment } from './segment-sealing';
import { randomReference } from './transfer-keys';

const held = new Map<string, { transferId: string; segments: readonly SealedSegment[] }>();

export function holdBatch(transferId: string, segments: readonly SealedSegment[]): HeldBatch {
  const ref = randomReference();
  held.set(ref, { transferId, segments });
  return {
    indices: segments.map(({ index }) => index),
    wireBytes: segments.reduce((sum, { ciphertext }) => sum + ciphertext.length, 0),
    ref,
  };
}

export function heldBatch(ref: string, transferId: string): readonly SealedSegment[] {
  const batch = held.get(ref);
  if (batch?.transferId !== transferId) throw new Error('The batch was discarded');
  return batch.segments;
}

export function discardBatch(ref: string): void {
  held.delete(ref);
}
