/*
 * Plays short chats to check experiments at three levels: the text of the packets, the threads
 * built from them, and how a chat shows a surprise. `PlayedExperiment` carries the chat. Its `act`
 * goes through `advanceExperiment` and so through the rules, while `force` writes a packet that
 * passes them by. The thread is built anew from the entries at each reading, so one that a test
 * has kept in a variable stays as it was, and serves as the view of a device that has missed what
 * came later.
 */
import { expect, test } from 'vitest';
import type { GroupMessage } from '../../messages/message-records';
import { previewText, type ToolEntry } from '../packet-text';
import { anna, asMembers, boris, expectSameInAnyOrder, PlayedChat, vera } from '../played-chat.fixture';
import { quietActivityKeys } from '../quiet-activities';
import {
  type ExperimentAction,
  type ExperimentPacket,
  type ExperimentTool,
  encodeExperiment,
  experimentRef,
  parseExperiment,
} from './packet';
import { advanceExperiment, createExperiment, type ExperimentInput } from './steps';
import { isSurpriseAction, surpriseEntries, surprisePresentation, surpriseSummary } from './surprise';
import { buildExperimentIndex, type ExperimentThread } from './threads';

/**
 * Boris stands first on purpose: the packets list Anna first, so the tests also see that
 * `createExperiment` sorts the keys.
 */
const members = [
  { publicKey: boris, name: 'Борис' },
  { publicKey: anna, name: 'Анна' },
];

/**
 * A chat that opens with a start written by Anna. Unless a test gives other items there are two,
 * so indexes 0 and 1 are valid and 2 is out of range, except for `step`, where it means that both
 * are done.
 */
class PlayedExperiment extends PlayedChat {
  readonly root: ToolEntry;

  constructor(tool: ExperimentTool, items = ['Торт', 'Шары']) {
    super();
    this.root = this.say(anna, encodeExperiment(createExperiment(tool, 'Праздник', '', items, members, anna)));
  }

  /**
   * Each chat here starts one experiment, so the first thread is the one meant. Reading it again
   * after an action gives a new thread.
   */
  get thread(): ExperimentThread {
    return buildExperimentIndex(this.entries, members).threads.values().next().value!;
  }

  /**
   * When `advanceExperiment` throws, nothing has been said yet, so a refused action leaves the
   * chat as it was.
   */
  act(actor: string, input: ExperimentInput): ToolEntry {
    const { packet, options } = advanceExperiment(this.thread, actor, input);
    return this.say(actor, encodeExperiment(packet), options);
  }

  /** An action as a faulty or hostile client may send it. */
  force(
    actor: string,
    action: Partial<ExperimentAction>,
    replyTo = { ...experimentRef(this.root), text: '' },
  ): ToolEntry {
    // By default a claim that follows no other action. It is still encoded, so a forced packet
    // must be well formed; what it can break are the rules and the quoted message.
    const blank = { v: 1, kind: 'action', previous: null, action: 'claim', index: null, text: '' } as const;
    return this.say(actor, encodeExperiment({ ...blank, root: experimentRef(this.root), ...action }), { replyTo });
  }
}

test('the texts of the steps are what other versions of the app read', () => {
  const start = createExperiment('cook', 'Суп', 'В семь', ['Лук', 'Соль'], members, anna);
  // The text is written out instead of being put together from `experimentWords`, so that a change
  // to those words fails here.
  expect(encodeExperiment(start)).toBe(
    `🌱 Готовим рядом · Cooking together\nСуп\nВ семь\n1. Лук\n2. Соль\n\n[RIVU:EXPERIMENT:1]{"v":1,"kind":"start","tool":"cook","title":"Суп","note":"В семь","items":["Лук","Соль"],"participants":["${anna}","${boris}"]}`,
  );
  const root = { author: anna, id: '1'.repeat(32) };
  const action: ExperimentAction = {
    v: 1,
    kind: 'action',
    root,
    previous: null,
    action: 'question',
    index: 1,
    text: 'Где?',
  };
  // Index 1 is shown as 2, because people count from one.
  expect(encodeExperiment(action)).toMatch(/^🌱 Действие вместе · Together activity\nquestion · 2\nГде\?\n\n\[RIVU/);
  expect(previewText(encodeExperiment(action))).toBe('🌱 Together activity\nГде?');
  expect(parseExperiment(encodeExperiment({ ...action, item: root }))).toEqual({ ...action, item: root });
  // In turn: two items that differ only in capital letters, participants out of order, a tool name
  // that every object inherits, an index above 8, and an `item` that is there but is no reference.
  const wrong = [
    { ...start, items: ['Лук', 'ЛУК'] },
    { ...start, participants: [boris, anna] },
    { ...start, tool: 'toString' },
    { ...action, index: 9 },
    { ...action, item: null },
  ];
  for (const packet of wrong) {
    expect(() => encodeExperiment(packet as ExperimentPacket)).toThrow('Invalid Together experiment');
  }
  // JSON writes each quotation mark as two characters, so fields that keep within their own limits
  // still make a packet that is too long. The digit at the end brings each item to 100 and keeps
  // the eight distinct.
  const quotes = Array.from({ length: 8 }, (_, index) => `${'"'.repeat(99)}${index}`);
  const many = asMembers(...Array.from('123456789abc', digit => digit.repeat(64)));
  expect(() => createExperiment('cook', '"'.repeat(120), '"'.repeat(280), quotes, many, anna)).toThrow('too long');
});

test('people share out the tasks of a surprise, and add some', () => {
  const chat = new PlayedExperiment('surprise');
  chat.act(anna, { action: 'claim', index: 0 });
  const item = experimentRef(chat.act(boris, { action: 'add', text: 'Музыка' }));
  chat.act(anna, { action: 'claim', item });
  chat.act(anna, { action: 'done', item });
  // The task is there already as "Музыка"; titles are compared without regard to capital letters.
  expect(() => chat.act(anna, { action: 'add', text: 'музыка' })).toThrow('Cannot add this task');
  // Boris has not claimed the first task, and only somebody who holds a task can mark it as done.
  expect(() => chat.act(boris, { action: 'done', index: 0 })).toThrow('Invalid or unchanged');
  // This takes the last free task, which resolves the surprise although only one task is marked as
  // done.
  chat.act(boris, { action: 'claim', index: 1 });

  expect(chat.thread).toMatchObject({
    resolved: true,
    steps: [
      { title: 'Торт', claims: [anna], doneBy: [] },
      { title: 'Шары', claims: [boris] },
      { title: 'Музыка', item, claims: [anna], doneBy: [anna] },
    ],
  });
  const { roots, hidden } = surprisePresentation(chat.entries, members);
  // Five accepted actions are hidden: three claims, one added task and one that marks it as done.
  // The start stays visible, which makes six entries below.
  expect([roots.size, hidden.size]).toEqual([1, 5]);
  expect(isSurpriseAction(chat.entries[1]!.message, chat.root, boris)).toBe(true);
  expect(surpriseEntries(chat.thread)).toHaveLength(6);
  expectSameInAnyOrder(chat.entries, entries => buildExperimentIndex(entries, members));

  // Both took it before either saw the other's message.
  chat.act(boris, { action: 'claim', index: 0 });
  // All three tasks are claimed, but `done` counts those with exactly one claimant. The first now
  // has two, so it is 2 and the surprise is open again.
  const summary = surpriseSummary(chat.thread, 2, boris);
  expect(summary).toMatchObject({ total: 3, claimed: 3, done: 2, unread: 2, resolved: false, uncertain: true });
  expect(summary.tasks[0]).toEqual({
    title: 'Торт',
    claimed: true,
    conflict: true,
    mine: true,
    people: ['Анна', 'Борис'],
  });
  // With Boris gone from the first task, Anna alone holds it and the conflict is over.
  chat.act(boris, { action: 'release', index: 0 });
  expect(chat.thread.resolved).toBe(true);
  expect(quietActivityKeys(chat.entries).size).toBe(chat.thread.actions.length);
});

test('a surprise goes on for those who were there when it began', () => {
  const chat = new PlayedExperiment('surprise');
  chat.act(anna, { action: 'claim', index: 0 });
  chat.act(boris, { action: 'claim', index: 1 });
  // Builds the thread as it looks when Boris joined at the given time. Vera is a member of the
  // chat but not a participant of the start.
  const since = (joinedAt: number) => {
    const people = [{ publicKey: anna }, { publicKey: boris, joinedAt }, { publicKey: vera, joinedAt: 2000 }];
    return [...buildExperimentIndex(chat.entries, people).threads.values()][0]!;
  };
  const { time } = chat.root.message;
  // Joining at the very moment of the start still counts as being there; one unit later does not.
  expect(since(time)).toMatchObject({ present: [anna, boris], resolved: true });
  expect(() => advanceExperiment(since(time), vera, { action: 'add', text: 'Чай' })).toThrow('history changed');
  // Boris has left and come back: others can take what he had.
  expect(since(time + 1)).toMatchObject({ present: [anna], steps: [{ claims: [anna] }, { claims: [] }] });
  // By the server's clock he was there: that of Anna's phone is behind.
  Object.assign(chat.root.message, { remote: { createdAt: time + 1 } });
  // The same joining time as just before, but the server's time for the start now decides instead
  // of the phone's.
  expect(since(time + 1)).toMatchObject({ present: [anna, boris] });
});

test('without its beginning nobody sees or hears of a step that says nothing of its own', () => {
  const chat = new PlayedExperiment('help');
  const offer = chat.act(boris, { action: 'volunteer' });
  const hiddenIn = (entries: ToolEntry[]) => surprisePresentation(entries, members).hidden.size;
  // `isOfferElsewhere` tells a group message by its `author` field, so adding one turns the
  // personal offer into a group one.
  const inGroup = { ...offer, message: { ...offer.message, author: boris } as GroupMessage };
  // With its start present the offer is shown. In a group without the start it is both hidden and
  // quiet.
  expect([hiddenIn(chat.entries), hiddenIn([inGroup]), quietActivityKeys([inGroup]).size]).toEqual([0, 1, 1]);
  // With one contact it may answer what Anna has asked on her other device, unless she has deleted that.
  expect([hiddenIn([offer]), hiddenIn(chat.without(chat.root))]).toEqual([0, 1]);
});

test('a task that was taken before somebody came stands in no chat while it waits to be sent', () => {
  const chat = new PlayedExperiment('surprise');
  const { message } = chat.act(boris, { action: 'claim', index: 0 });
  Object.assign(message, { status: 'pending', retryBlocked: true });
  // The thread doesn't count the blocked claim, yet the message is hidden all the same.
  expect([chat.thread.actions.length, surprisePresentation(chat.entries, members).hidden.size]).toEqual([0, 1]);
});

test('what somebody does on two devices that know nothing of each other counts as far as the rules allow', () => {
  const chat = new PlayedExperiment('surprise');
  // Kept from before the first claim, so both packets made from it below have no `previous`
  // action, as from a device that hasn't seen that claim.
  const onPhone = chat.thread;
  chat.act(boris, { action: 'claim', index: 0 });
  for (const index of [0, 1]) {
    const { packet, options } = advanceExperiment(onPhone, boris, { action: 'claim', index });
    chat.say(boris, encodeExperiment(packet), options);
  }
  // Claiming the first task a second time changes nothing and doesn't damage the thread, while the
  // claim on the second task counts.
  expect(chat.thread).toMatchObject({ incomplete: false, steps: [{ claims: [boris] }, { claims: [boris] }] });
  // The second claim of the first task is no news for anybody.
  expect(quietActivityKeys(chat.entries).size).toBe(3);
  chat.act(boris, { action: 'release', index: 1 });
  expect(chat.thread.steps.map(({ claims }) => claims)).toEqual([[boris], []]);
});

test('two people may add the last task at once', () => {
  const chat = new PlayedExperiment('surprise');
  // Counts from 3 to 31 and so adds 29 tasks to the two of the start. With 31 there is room for
  // one more.
  for (let count = 3; count < 32; count++) chat.act(anna, { action: 'add', text: `Шар ${count}` });
  // Both people add from this view with 31 tasks, so neither is refused, although together they
  // bring the list to 33.
  const before = chat.thread;
  for (const person of [anna, boris]) {
    const { packet, options } = advanceExperiment(before, person, { action: 'add', text: 'Ленты' });
    chat.say(person, encodeExperiment(packet), options);
  }
  chat.act(boris, { action: 'claim', index: 0 });
  expect(chat.thread).toMatchObject({ incomplete: false, steps: { length: 33 } });
  // New tasks are refused from 32 on, so a list that has gone past the limit grows no further.
  expect(() => chat.act(anna, { action: 'add', text: 'Свечи' })).toThrow('Cannot add this task');
});

test('a step comes after the one that it follows, also when the clock was set back meanwhile', () => {
  const chat = new PlayedExperiment('surprise');
  chat.act(boris, { action: 'claim', index: 0 });
  // By its time the release would come before the claim and have nothing to release. Its
  // `previous` reference puts it after the claim.
  chat.act(boris, { action: 'release', index: 0 }).message.time = 1;
  expect(chat.thread.steps[0]).toMatchObject({ claims: [] });
});

// Each row has a tool, the actions that it accepts, one action that it must refuse, and the thread
// afterwards. In `planb` index 2 is no item, since there are two; in `cook` step 2 means that both
// are done and 3 is too many.
test.each<[ExperimentTool, [string, ExperimentInput][], [string, ExperimentInput], Partial<ExperimentThread>]>([
  [
    'help',
    [
      [boris, { action: 'volunteer' }],
      [anna, { action: 'resolve' }],
    ],
    [boris, { action: 'withdraw' }],
    { resolved: true, volunteers: [boris] },
  ],
  [
    'worlds',
    [
      [anna, { action: 'contribute', text: 'Снег' }],
      [boris, { action: 'contribute', text: 'Море' }],
    ],
    [boris, { action: 'contribute', text: 'Море' }],
    {
      resolved: true,
      contributions: new Map([
        [anna, 'Снег'],
        [boris, 'Море'],
      ]),
    },
  ],
  [
    'planb',
    [
      [anna, { action: 'check', index: 1 }],
      [anna, { action: 'check', index: 0 }],
      [boris, { action: 'check', index: 0 }],
      [boris, { action: 'uncheck', index: 0 }],
    ],
    [anna, { action: 'check', index: 2 }],
    {
      resolved: false,
      checked: new Map([
        [anna, [0, 1]],
        [boris, []],
      ]),
    },
  ],
  [
    'cook',
    [
      [anna, { action: 'step', index: 2 }],
      [boris, { action: 'question', text: 'Сколько соли?' }],
      [boris, { action: 'step', index: 1 }],
    ],
    [boris, { action: 'step', index: 3 }],
    {
      resolved: false,
      progress: new Map([
        [anna, 2],
        [boris, 1],
      ]),
      notes: [{ author: boris, text: 'Сколько соли?', index: null }],
    },
  ],
  ['things', [[boris, { action: 'note', text: 'Мне 100 лет' }]], [boris, { action: 'note' }], { resolved: false }],
])('%s goes by its own rules', (tool, actions, [actor, refused], expected) => {
  const chat = new PlayedExperiment(tool);
  for (const [author, input] of actions) chat.act(author, input);
  // A resolved request for help is turned down before its rules are asked, hence the other
  // message.
  expect(() => chat.act(actor, refused)).toThrow(tool === 'help' ? 'history changed' : 'Invalid or unchanged');
  expect(chat.thread).toMatchObject({ incomplete: false, ...expected });
});

// Each row puts something odd into a chat. What breaks the rules is passed over, while a deleted
// or doubled action marks the thread as incomplete.
test.each<[string, (chat: PlayedExperiment) => unknown, Partial<ExperimentThread>]>([
  [
    'an action that quotes something else',
    chat => chat.force(boris, { index: 0 }, { id: '9'.repeat(32), author: anna, text: '' }),
    { actions: [] },
  ],
  ['an action on a missing item', chat => chat.force(boris, { index: 8 }), { actions: [] }],
  [
    'a deleted action',
    chat => (chat.entries = chat.without(chat.act(boris, { action: 'claim', index: 0 }))),
    { incomplete: true },
  ],
  [
    'an action that is there twice',
    chat => chat.entries.push(chat.act(boris, { action: 'claim', index: 0 })),
    { incomplete: true },
  ],
  ['an action of somebody else', chat => chat.force(vera, { index: 0 }), { actions: [] }],
])('a surprise with %s', (_, play, expected) => {
  const chat = new PlayedExperiment('surprise');
  play(chat);
  expect(chat.thread).toMatchObject(expected);
  // An incomplete thread hides none of its messages, and nobody can act on it.
  if (chat.thread.incomplete) {
    expect(surprisePresentation(chat.entries, members).hidden.size).toBe(0);
    expect(() => chat.act(anna, { action: 'claim', index: 0 })).toThrow('history changed');
  }
  expectSameInAnyOrder(chat.entries, entries => buildExperimentIndex(entries, asMembers(anna, boris)));
});
