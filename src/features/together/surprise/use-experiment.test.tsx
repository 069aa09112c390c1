/*
 * Runs `useExperiment` over a chat that is kept in memory, mostly to see what happens when people
 * act at nearly the same time. `openEvent` holds two views that can differ: `entries`, from which
 * the chat answers at once, and `index`, which the hook is drawn with and only `catchUp` renews. A
 * test puts messages in with `say` or through the hook's own `send`, looks at the hook while its
 * index lags behind, and catches up where the next step needs it.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { OpenChat } from '@/chat/open-chat';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { advanceExperiment, createExperiment } from '@/model/activities/experiment/steps';
import { buildExperimentIndex } from '@/model/activities/experiment/threads';
import { entryRef, type ToolEntry } from '@/model/activities/packet-text';
import type { MessageOptions } from '@/model/messages/message-records';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { useTask } from '@/ui/kit/hooks/use-task';
import { WordsChat } from '@/ui/kit/windows/unsent-words';
import { useExperiment } from './use-experiment';

afterEach(cleanup);

const [anna, boris] = ['a', 'b'].map(letter => letter.repeat(64)) as [string, string];
const people = [
  { publicKey: anna, name: 'Anna' },
  { publicKey: boris, name: 'Boris' },
];

/** Anna's phone. What is said later is in the chat, and not yet on the screen. */
function openEvent(begun: boolean) {
  const entries: ToolEntry[] = [];
  // The id comes from the place in the list, so the first message ends in 1 and none repeats as
  // long as nothing is removed. `options` come last and may replace the defaults.
  const say = (author: string, text: string, options?: MessageOptions) => {
    const id = String(entries.length + 1).padStart(32, '0');
    entries.push({
      author,
      message: { id, from: 'peer', text, status: 'delivered', time: entries.length, ...options },
    });
    return id;
  };
  if (begun) say(boris, encodeExperiment(createExperiment('surprise', 'Picnic', '', ['Tea', 'Rug'], people, boris)));
  let index = buildExperimentIndex([...entries], people);
  const chat = {
    publicKey: anna,
    contextKey: 'lake',
    target: `personal:${boris}`,
    // A getter, so that `threadNow` finds messages that were said after the hook was drawn.
    get messages() {
      return entries.map(({ message }) => message);
    },
    authorOf: ({ id }: { id: string }) => entries.find(({ message }) => message.id === id)!.author,
    messageOf: ({ id }: { id: string }) => entries.find(({ message }) => message.id === id)?.message,
    markRead: async () => {},
  } as unknown as OpenChat;
  // Without a first message this is undefined, and the hook starts with an empty draft.
  const root = entries[0] && entryRef(entries[0]);
  const sent: string[] = [];
  // What Anna sends is in `entries` at once, but the hook counts it as waiting until the index has
  // it, too.
  const send = async (text: string, options?: MessageOptions) => {
    sent.push(text);
    return say(anna, text, options);
  };
  const { result, rerender, unmount } = renderHook(
    people => {
      // The real `useTask`, so that errors thrown while sending reach `error` as they do on the
      // screen.
      const { isBusy, run } = useTask();
      return useExperiment({ tool: 'surprise', chat, room: 'Lake', people, index, root, send, isBusy, run });
    },
    { initialProps: people, wrapper: props => <WordsChat.Provider value={chat} {...props} /> },
  );
  const catchUp = () => {
    index = buildExperimentIndex([...entries], people);
    rerender(people);
  };
  // `index` is the one from the start: `catchUp` replaces the variable, and not what a test has
  // already taken out.
  return { result, index, entries, say, sent, rerender, unmount, catchUp };
}

test('a task that somebody has just taken says so, and another one is taken once', async () => {
  const { result, index, entries, say, sent, rerender } = openEvent(true);
  const thread = [...index.threads.values()][0]!;
  const { packet, options } = advanceExperiment(thread, boris, { action: 'claim', index: 0 });
  say(boris, encodeExperiment(packet), options);
  // The drawn step is still free. The refusal comes from `threadNow`, which reads Boris's claim
  // from the chat before anything is sent.
  await act(async () => result.current.act('claim', thread.steps[0]));
  expect(result.current.error).toBe('Дело уже занято');
  expect(sent).toEqual([]);

  // Kept from one render, so both presses share its old state. The second is stopped by the ref in
  // `useOwnSteps`, which already has the id of the first.
  const { act: press } = result.current;
  await act(async () => press('claim', thread.steps[1]));
  await act(async () => press('claim', thread.steps[1]));
  expect(sent).toHaveLength(1);
  expect(result.current).toMatchObject({ error: '', isBlocked: true });

  // Somebody has joined before it left.
  Object.assign(entries.at(-1)!.message, { status: 'pending', retryBlocked: true });
  // `isWaiting` asks the chat for the message again at each render, and a refused one no longer
  // holds up the next step.
  rerender(people);
  expect(result.current.isBlocked).toBe(false);
});

test('a task that is being written when the last one is taken, or when somebody leaves, waits in the chat', async () => {
  const { result, entries, say, catchUp, unmount } = openEvent(true);
  act(() => result.current.setInput('Music'));
  await act(async () => result.current.act('claim', result.current.thread!.steps[0]));
  // Built from `entries`, because Anna's claim isn't in the drawn index, and Boris's step has to
  // follow it.
  const [thread] = buildExperimentIndex(entries, people).threads.values();
  const { packet, options } = advanceExperiment(thread!, boris, { action: 'claim', index: 1 });
  say(boris, encodeExperiment(packet), options);
  // Now both tasks are taken, the event is over, and `useAddedTask` moves "Music" out of the
  // field.
  catchUp();
  expect(result.current).toMatchObject({ input: '', error: 'Ваши слова ждут в поле сообщения чата.' });
  act(() => result.current.setInput('Games'));
  unmount();
  expect(composerDrafts.takeWords({ owner: anna, target: `personal:${boris}` })).toEqual(['Music', 'Games']);
});

test('two presses begin one event', async () => {
  const { result, sent } = openEvent(false);
  act(() => result.current.edit({ title: 'Picnic', items: ['Tea'] }));
  // Both calls hold the same draft object. The first notes it in `published` once it is sent, and
  // the second finds it there and returns.
  const { publish } = result.current;
  await act(async () => publish());
  await act(async () => publish());
  expect(sent).toHaveLength(1);
});

test('whoever starts anew has what there was, and an example takes nothing away', async () => {
  const { result, index, sent } = openEvent(true);
  act(() => result.current.beginNew([...index.threads.values()][0]));
  expect(result.current).toMatchObject({ thread: undefined, draft: { title: 'Picnic', items: ['Tea', 'Rug'] } });
  act(() => result.current.edit({ items: ['Tea', ''] }));
  // The empty line goes, "tea" equals "Tea" without regard to case, and only "Fruit" is put
  // behind.
  act(() => result.current.addTasks(['tea', 'Fruit']));
  expect(result.current.draft.items).toEqual(['Tea', 'Fruit']);
  act(() => result.current.edit({ items: ['Tea', 'tea'] }));
  expect(result.current).toMatchObject({ canPublish: false, error: 'Два пункта называются одинаково.' });
  // An empty line is none.
  act(() => result.current.edit({ items: ['Tea', ' '] }));
  await act(async () => result.current.publish());
  expect(sent).toMatchObject([expect.stringContaining('"items":["Tea"]')]);
});

test('whoever starts anew has all tasks, however many were added', async () => {
  const { result, entries, catchUp } = openEvent(true);
  const added = Array.from({ length: 8 }, (_, place) => `Lamp ${place + 1}`);
  for (const task of added) {
    act(() => result.current.setInput(task));
    await act(async () => result.current.act('add'));
    // Without this the added task would still be waiting, and `act` would ignore the next one.
    catchUp();
  }
  act(() => result.current.beginNew(result.current.thread));
  // Ten tasks: those beyond `EXPERIMENT_MAX_ITEMS` follow the first message as `add` steps, each
  // built on the thread as the chat has it by then.
  await act(async () => result.current.publish());
  catchUp();
  expect([...buildExperimentIndex(entries, people).threads]).toHaveLength(2);
  expect(result.current).toMatchObject({ error: '', isWaiting: false });
  expect(result.current.thread?.steps.map(({ title }) => title)).toEqual(['Tea', 'Rug', ...added]);
});

test('who joins while an event is written gets it, too', async () => {
  const { result, sent, rerender } = openEvent(false);
  act(() => result.current.edit({ title: 'Picnic', items: ['Tea'] }));
  // Nothing is open, so the change is announced, but the draft stays. Publishing then takes the
  // people of the latest render.
  rerender([...people, { publicKey: 'c'.repeat(64), name: 'Clara' }]);
  expect(result.current).toMatchObject({ error: 'Состав чата изменился', draft: { title: 'Picnic' } });
  await act(async () => result.current.publish());
  expect(sent).toMatchObject([expect.stringContaining('c'.repeat(64))]);
});
