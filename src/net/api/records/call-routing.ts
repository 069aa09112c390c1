import { isExactRecord, isIntegerWithin } from '@/basics/record-checks';

/** Whether calls go through the server's relay alone, or try a direct way first. */
export type CallRoutingPolicy = { version: 1; revision: number; routing: 'relay' | 'direct-preferred' };

export const RELAY_CALL_POLICY: Readonly<CallRoutingPolicy> = Object.freeze({
  version: 1,
  revision: 1,
  routing: 'relay',
});

export function parseCallRoutingPolicy(value: unknown): CallRoutingPolicy {
  if (isExactRecord(value, ['version', 'revision', 'routing'])) {
    const { version, revision, routing } = value;
    if (version === 1 && isIntegerWithin(revision, 1) && (routing === 'relay' || routing === 'direct-preferred')) {
      return { version, revision, routing };
    }
  }
  throw new Error('Неверная настройка маршрута звонков.');
}
