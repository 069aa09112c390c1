import type { Server } from '../ground/server';

const LEASE_MS = 20_000;
/** A client in the background reports rarely: it needn't send its contacts anew each time. */
const REMEMBERED_MS = 300_000;
/** Running clients of one person that are remembered. */
const MOST_INSTANCES = 32;
/** Whose presence all of them follow, together: each list may have 8192 people, and the memory is for everybody. */
const MOST_FOLLOWED = 16_384;
/** How exactly the last sight of a person is stored. */
const SIGHT_MS = 60_000;

/** A running client as it last described itself. Kept in memory: after a restart every client reports again. */
export type Instance = {
  readonly visible: boolean;
  readonly busy: boolean;
  readonly callSession?: string;
  /** Whose presence the client follows, under the version by which it names the list. */
  readonly audience: { readonly version: string; readonly peers: readonly string[] };
  readonly until: number;
};

export type Presence = {
  state: 'online' | 'busy' | 'offline';
  lastSeenAt?: number;
};

export type Instances = {
  report(person: string, instance: string, report: Omit<Instance, 'until'>): void;
  find(person: string, instance: string): Instance | undefined;
  presence(person: string): Presence;
  /** Nobody is busy with a call that one side has ended, though the other one still reports it for a moment. */
  endCall(session: string): void;
  /** Forgets the clients that are gone. */
  sweep(): void;
};

export function createInstances({ sql, now }: Pick<Server, 'sql' | 'now'>): Instances {
  const people = new Map<string, Map<string, Instance>>();
  const seenAt = new Map<string, number>();
  const endedCalls = new Map<string, number>();

  function noteSight(person: string): void {
    const time = now();
    seenAt.set(person, time);
    sql('UPDATE people SET last_seen = ? WHERE key = ? AND last_seen <= ?').run(time, person, time - SIGHT_MS);
  }

  return {
    report(person, instance, report) {
      const own = people.get(person) ?? new Map<string, Instance>();
      people.set(person, own);
      // Set anew, so that the map begins with the client that has been silent for the longest time.
      own.delete(instance);
      own.set(instance, { ...report, until: now() + LEASE_MS });
      if (own.size > MOST_INSTANCES) own.delete(own.keys().next().value!);
      let followed = 0;
      for (const [name, held] of [...own].reverse()) {
        followed += held.audience.peers.length;
        // The client sends its list anew.
        if (followed > MOST_FOLLOWED) own.set(name, { ...held, audience: { version: '', peers: [] } });
      }
      if (report.visible) noteSight(person);
    },
    find: (person, instance) => people.get(person)?.get(instance),
    presence(person) {
      const running = [...(people.get(person)?.values() ?? [])].filter(({ until }) => until > now());
      const isBusy = ({ busy, callSession }: Instance) =>
        callSession === undefined ? busy : !endedCalls.has(callSession);
      if (running.some(isBusy)) return { state: 'busy' };
      if (running.some(({ visible }) => visible)) return { state: 'online' };
      const stored = sql<{ last_seen: number }>('SELECT last_seen FROM people WHERE key = ?').get(person);
      const lastSeenAt = seenAt.get(person) ?? stored?.last_seen;
      return { state: 'offline', ...(lastSeenAt && { lastSeenAt }) };
    },
    endCall: session => void endedCalls.set(session, now()),
    sweep() {
      for (const [person, own] of people) {
        for (const [instance, { until }] of own) if (until + REMEMBERED_MS <= now()) own.delete(instance);
        if (own.size === 0) people.delete(person);
      }
      for (const [session, time] of endedCalls) if (time + REMEMBERED_MS <= now()) endedCalls.delete(session);
    },
  };
}
