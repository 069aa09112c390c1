import { type Identity, sameKeys } from '../identity';

/** Gives what `decode` makes of `raw`, and calls it only when the text or the identity's keys have changed. */
export type ProfileReadCache<Value> = (identity: Identity, raw: string, decode: () => Value) => Value;

/**
 * Keeps the last opened text of one sealed record, for as long as the identity itself is in use. Every read gets a `clone`
 * of its own, so a reader may change what it receives.
 */
export function createProfileReadCache<Value>(clone: (value: Value) => Value): ProfileReadCache<Value> {
  const reads = new WeakMap<Identity, { keys: Identity; raw: string; value: Value }>();
  return (identity, raw, decode) => {
    let last = reads.get(identity);
    if (!last || last.raw !== raw || !sameKeys(last.keys, identity)) {
      last = { keys: { ...identity }, raw, value: decode() };
      reads.set(identity, last);
    }
    return clone(last.value);
  };
}
