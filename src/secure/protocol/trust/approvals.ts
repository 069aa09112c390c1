import { requireTrust } from './trust-failure';

/**
 * The approvals of one kind, each with what it was issued on. They count by identity and never change: a copy, or a record
 * that was made elsewhere, is none.
 */
export class Approvals<Approval extends object, Ground> {
  readonly #grounds = new WeakMap<Approval, Ground>();

  issue(approval: Approval, ground: Ground): Approval {
    freezeWhole(approval);
    this.#grounds.set(approval, ground);
    return approval;
  }

  has(approval: Approval): boolean {
    return this.#grounds.has(approval);
  }

  groundOf(approval: Approval): Ground {
    requireTrust(this.has(approval));
    return this.#grounds.get(approval)!;
  }
}

function freezeWhole(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  Object.freeze(value);
  for (const member of Object.values(value)) freezeWhole(member);
}
