/*
 * Plays short chats between two participants and checks the thread that is rebuilt from them: the
 * exact text of the packets, how votes and new versions move `agreed`, and which broken histories
 * block further steps. PlayedAgreement posts the first plan while it is constructed, and `act`
 * builds its packet from the thread as it stands at that moment. A test that keeps a thread in a
 * variable and passes it in again acts on an old view, which is how two rival steps come about.
 */
import { expect, test } from 'vitest';
import {
  type AgreementPacket,
  type AgreementThread,
  advanceAgreement,
  agreementRef,
  buildAgreementIndex,
  createAgreement,
  encodeAgreement,
  parseAgreement,
} from './agreement';
import { anna, asMembers, boris, expectSameInAnyOrder, PlayedChat } from './played-chat.fixture';

const members = asMembers(boris, anna);

class PlayedAgreement extends PlayedChat {
  readonly root = this.say(anna, encodeAgreement(createAgreement('Дача', '', members, anna)));

  /**
   * Rebuilt from `entries` on each read, so a thread kept in a variable does not follow later
   * steps.
   */
  get thread(): AgreementThread {
    return buildAgreementIndex(this.entries, members).threads.values().next().value!;
  }

  /**
   * The default thread is read at the time of the call, after the steps before it. The draft
   * matters for a new plan only; votes ignore it.
   */
  act(actor: string, kind: AgreementPacket['kind'], thread = this.thread) {
    const { packet, options } = advanceAgreement(thread, actor, kind, { title: 'Дача', details: 'В девять' });
    return this.say(actor, encodeAgreement(packet), options);
  }
}

test('the texts of the steps are what other versions of the app read', () => {
  const plan = createAgreement('Дача', 'В субботу', members, anna);
  expect(encodeAgreement(plan)).toBe(
    `🤝 Договорились · Agreement\nДача\nВ субботу\nВерсия · Version 1\n\n[RIVU:AGREEMENT:1]{"v":1,"kind":"plan","root":null,"previous":null,"revision":0,"title":"Дача","details":"В субботу","participants":["${anna}","${boris}"]}`,
  );
  // References have one order only, whatever the caller's.
  const ref = { author: anna, id: '1'.repeat(32) };
  const vote = encodeAgreement({ v: 1, kind: 'withdraw', root: ref, version: ref, previous: null });
  const written = `{"id":"${ref.id}","author":"${anna}"}`;
  expect(vote).toBe(
    `↩ Отзываю согласие · I withdraw my agreement\n\n[RIVU:AGREEMENT:1]{"v":1,"kind":"withdraw","root":${written},"version":${written},"previous":null}`,
  );
  expect(parseAgreement(vote)).not.toBeNull();
  // `replace` with a string changes the first match only, so just `root` gets its author first.
  // The data stays the same, yet the text no longer parses.
  expect(parseAgreement(vote.replace(written, JSON.stringify(ref)))).toBeNull();
  // A plan of revision 1 needs references, and this one still has null for both.
  expect(() => encodeAgreement({ ...plan, revision: 1 })).toThrow('Invalid agreement');
});

test('a plan is agreed once everybody confirms its last version', () => {
  const chat = new PlayedAgreement();
  // Having written the plan doesn't count as a vote: Anna must confirm as well.
  chat.act(boris, 'confirm');
  expect(chat.thread).toMatchObject({ confirmed: [boris], agreed: false });
  chat.act(anna, 'confirm');
  expect(chat.thread.agreed).toBe(true);
  expect(() => chat.act(anna, 'confirm')).toThrow('Agreement action already applied');

  // Votes belong to one version, so a new one starts again with nobody confirmed.
  chat.act(boris, 'plan');
  expect(chat.thread).toMatchObject({ confirmed: [], agreed: false });
  for (const kind of ['confirm', 'withdraw', 'confirm'] as const) chat.act(anna, kind);
  chat.act(boris, 'confirm');
  expect(chat.thread).toMatchObject({ agreed: true, current: { packet: { revision: 1, details: 'В девять' } } });
  expectSameInAnyOrder(chat.entries, entries => buildAgreementIndex(entries, members));
});

test.each<[string, (chat: PlayedAgreement) => unknown, Partial<AgreementThread>]>([
  [
    'two second versions',
    chat => {
      // Both plans are built from the same old thread, so both claim to be revision 1 after the
      // root.
      const { thread } = chat;
      chat.act(anna, 'plan', thread);
      chat.act(boris, 'plan', thread);
    },
    { conflict: true },
  ],
  [
    'a withdrawal before any vote',
    chat => {
      // Built by hand, since advanceAgreement refuses to withdraw where no confirmation stands.
      const ref = agreementRef(chat.root);
      const vote = encodeAgreement({ v: 1, kind: 'withdraw', root: ref, version: ref, previous: null });
      chat.say(boris, vote, { replyTo: { ...ref, text: '' } });
    },
    { incomplete: true, conflict: false },
  ],
  ['a deleted vote', chat => (chat.entries = chat.without(chat.act(boris, 'confirm'))), { incomplete: true }],
  ['a deleted version', chat => (chat.entries = chat.without(chat.act(boris, 'plan'))), { incomplete: true }],
  ['a vote that is there twice', chat => chat.entries.push(chat.act(boris, 'confirm')), { incomplete: true }],
])('an agreement with %s', (_, play, expected) => {
  const chat = new PlayedAgreement();
  play(chat);
  expect(chat.thread).toMatchObject({ ...expected, agreed: false });
  expect(() => chat.act(anna, 'confirm')).toThrow('Agreement history changed');
  expectSameInAnyOrder(chat.entries, entries => buildAgreementIndex(entries, members));
});
