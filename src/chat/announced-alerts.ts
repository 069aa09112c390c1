/** A message as far as sounds go by it. `event` names it to the notices of the device. */
export type AlertEvent = { readonly event: string; readonly time: number };

/** What the device has announced by itself, and for whom. */
export type MessageAlertSnapshot = { readonly owner: string; readonly events: readonly string[] };

const EVENT = /^(p:[0-9a-f]{64}|g:[0-9a-f]{32}:[0-9a-f]{64}):[0-9a-f]{32}$/;
const MOST_DECIDED = 4096;

/** Keeps a message from being heard twice: by the notice that the device gave, and in the app. */
export function createAnnouncedMessageAlerts() {
  let owner = '';
  let announced = new Set<string>();
  let announcedChats = new Set<string>();
  /** By chat, the messages up to the newest one that was announced. */
  const older = new Map<string, ReadonlySet<string>>();
  const decided = new Set<string>();

  function olderEvents(chat: string, readHistory: () => readonly AlertEvent[]): ReadonlySet<string> | undefined {
    const known = older.get(chat);
    if (known || !announcedChats.has(chat)) return known;
    const history = readHistory();
    const times = history.flatMap(({ event, time }) => (announced.has(event) && Number.isFinite(time) ? time : []));
    if (!times.length) return undefined;
    const newest = times.reduce((one, other) => Math.max(one, other));
    const events = new Set(history.filter(({ time }) => time <= newest).map(({ event }) => event));
    older.set(chat, events);
    return events;
  }

  return {
    snapshot(news: MessageAlertSnapshot): void {
      owner = news.owner;
      announced = new Set(news.events.filter(event => EVENT.test(event)));
      announcedChats = new Set([...announced].map(event => event.slice(0, event.indexOf(':', 2))));
      older.clear();
      decided.clear();
    },

    /** Whether one of the new messages may be heard. Each is asked about once. The history is long, and seldom wanted. */
    allows(
      profile: string,
      chat: string,
      events: readonly AlertEvent[],
      history: () => readonly AlertEvent[],
    ): boolean {
      if (profile !== owner) return true;
      const known = olderEvents(chat, history);
      let isNew = false;
      for (const { event } of events) {
        if (decided.has(event)) continue;
        decided.add(event);
        if (!announced.has(event) && !known?.has(event)) isNew = true;
      }
      for (const event of decided) {
        if (decided.size <= MOST_DECIDED) break;
        decided.delete(event);
      }
      return isNew;
    },
  };
}
