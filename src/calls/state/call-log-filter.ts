import { contactQueryMatcher, normalizeNavigationQuery } from '@/model/contacts/contact-query';
import type { Contact } from '@/model/contacts/contact-record';
import { type CallLogEntry, isMissedCall } from './call-log-entry';

/** The calls with those whom the user looks for, in their order. Whoever looks for nothing gets the same list back. */
export function filterCallLogs(
  logs: readonly CallLogEntry[],
  contacts: readonly Contact[],
  query: string,
  missedOnly: boolean,
): readonly CallLogEntry[] {
  const wanted = normalizeNavigationQuery(query);
  if (wanted === '' && !missedOnly) return logs;
  const found = new Set(contacts.filter(contactQueryMatcher(query)).map(({ publicKey }) => publicKey));
  return logs.filter(
    call =>
      (!missedOnly || isMissedCall(call)) &&
      (found.has(call.peer) || normalizeNavigationQuery(call.name).includes(wanted)),
  );
}
