import { createListeners } from '@/basics/listeners';
import type { Notice, Notices, NoticeTap } from './notices';

const listeners = createListeners();
const taps: NoticeTap[] = [];

export const hasNotices = true;

/** The drawer of a test's phone. `answer` is what its owner says when asked, `tap` is a finger on a notice. */
export const notices: Notices & {
  drawer: Map<string, Notice>;
  allowed: 'granted' | 'prompt' | 'denied';
  answer: boolean;
  badge: number;
  tap(id: string): void;
} = {
  drawer: new Map(),
  allowed: 'prompt',
  answer: true,
  badge: 0,
  tap(id) {
    const notice = notices.drawer.get(id);
    if (!notice) throw new Error(`No notice ${id}`);
    notices.drawer.delete(id);
    taps.push({ id, data: notice.data });
    listeners.notify();
  },
  permission: async () => notices.allowed,
  async ask() {
    if (notices.allowed === 'prompt') notices.allowed = notices.answer ? 'granted' : 'denied';
    return notices.allowed === 'granted';
  },
  async show(notice) {
    if (notices.allowed === 'granted') notices.drawer.set(notice.id, notice);
  },
  shown: async () => [...notices.drawer.values()].map(({ id, data }) => ({ id, data })),
  async withdraw(ids) {
    for (const id of ids) notices.drawer.delete(id);
  },
  takeTap: async () => taps.shift() ?? null,
  watchTaps: listener => listeners.add(listener),
  async setBadge(count) {
    notices.badge = count;
  },
};
