import { isOneOf, type UnknownRecord } from '@/basics/record-checks';
import type { PeerStatistics } from '@/platform/peer-connection';
import { entriesOf, measured } from '../quality/statistics';

const CANDIDATE_TYPES = ['host', 'srflx', 'prflx', 'relay'];

/** The way that sound and picture take. `roundTrip` in seconds, where it was measured. */
export type CallPath = { readonly isRelayed: boolean; readonly roundTrip: number | undefined };

/** Nothing while the connection has chosen no way, or doesn't tell which. */
export function callPath(report: PeerStatistics): CallPath | undefined {
  const entries = entriesOf(report);
  const ofType = (type: string) => entries.filter(entry => entry.type === type);
  const withId = (id: unknown): UnknownRecord | undefined => entries.find(entry => id !== undefined && entry.id === id);

  const selected = ofType('transport').find(transport => transport.selectedCandidatePairId);
  const pair = selected
    ? withId(selected.selectedCandidatePairId)
    : ofType('candidate-pair').find(({ state, nominated }) => state === 'succeeded' && nominated === true);
  const types = [pair?.localCandidateId, pair?.remoteCandidateId].map(id => withId(id)?.candidateType);
  if (!types.every(type => isOneOf(type, CANDIDATE_TYPES))) return undefined;
  return { isRelayed: types.includes('relay'), roundTrip: measured(pair?.currentRoundTripTime) };
}
