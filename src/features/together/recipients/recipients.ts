import type { TogetherSource } from './sources';

const isGroup = (id: string) => id.startsWith('group:');

/** People are either in one group or are chosen one by one: whether `id` can't join those who are `selected`. */
export function togetherRecipientDisabled(selected: readonly string[], id: string, multiple = true): boolean {
  if (!multiple || selected.includes(id)) return false;
  return isGroup(id) ? selected.length > 0 : selected.some(isGroup);
}

/** What is selected once the user has pressed `id`. */
export function toggleTogetherRecipient(selected: readonly string[], id: string, multiple = true): string[] {
  if (selected.includes(id)) return selected.filter(each => each !== id);
  if (togetherRecipientDisabled(selected, id, multiple)) return [...selected];
  return multiple && !isGroup(id) ? [...selected, id] : [id];
}

/** The chats that are selected, or none when one of them is gone, can't be written in, or stands beside a group. */
export function validTogetherRecipients(
  selected: readonly string[],
  sources: readonly TogetherSource[],
): TogetherSource[] {
  const ids = [...new Set(selected)];
  const chosen = ids.flatMap(id => sources.find(source => source.id === id && source.writable) ?? []);
  return chosen.length === ids.length && (ids.length === 1 || !ids.some(isGroup)) ? chosen : [];
}
