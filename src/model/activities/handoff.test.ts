import { expect, test } from 'vitest';
import {
  buildHandoffs,
  encodeHandoff,
  type HandoffBag,
  type HandoffItemKind,
  type HandoffPacket,
  handoffResponse,
  parseHandoff,
} from './handoff';
import { anna, boris, expectSameInAnyOrder, PlayedChat, vera } from './played-chat.fixture';

class PlayedHandoff extends PlayedChat {
  readonly item = this.say(anna, 'Ключи у соседа');

  bag(kind: HandoffItemKind = 'text', id = this.item.message.id) {
    const packet: HandoffBag = {
      v: 1,
      kind: 'bag',
      title: 'Цветы',
      note: 'Полить',
      items: [{ id, kind, label: 'Ключи' }],
    };
    this.say(anna, encodeHandoff(packet));
    return this;
  }

  get thread() {
    return buildHandoffs(this.entries).values().next().value!;
  }

  respond(responder: string, action: 'accept' | 'question' | 'return', note = '') {
    const { text, options } = handoffResponse(this.thread, responder, action, note);
    return this.say(responder, text, options);
  }
}

test('the texts of the steps are what other versions of the app read', () => {
  const root = { id: '1'.repeat(32), author: anna };
  const response: HandoffPacket = {
    v: 1,
    kind: 'response',
    root,
    previous: null,
    action: 'question',
    note: 'Когда?\r\nГде?',
  };
  const text = encodeHandoff(response);
  expect(text).toBe(
    `Передай дело · Handoff\n↳ question\nКогда?\r\nГде?\n\n[RIVU:HANDOFF:1]{"v":1,"kind":"response","root":{"id":"${root.id}","author":"${anna}"},"previous":null,"action":"question","note":"Когда?\\r\\nГде?"}`,
  );
  expect(parseHandoff(text)).toEqual(response);
  expect(parseHandoff(text.replace('Передай', 'Отдай'))).toBeNull();
  expect(() => encodeHandoff({ ...response, note: '' })).toThrow('Invalid handoff');
});

test('everybody else answers a bag, and their last answer counts', () => {
  const chat = new PlayedHandoff().bag();
  chat.respond(boris, 'question', ' Когда? ');
  const accepted = chat.respond(boris, 'accept');
  chat.respond(vera, 'return');
  expect(chat.thread.items).toEqual([chat.item]);
  expect(chat.thread.responses.get(boris)?.entry).toBe(accepted);
  expect(chat.thread.responses.get(vera)?.packet.action).toBe('return');
  expect(() => chat.respond(anna, 'accept')).toThrow('Handoff unavailable');
  expect(() => chat.respond(vera, 'question', ' ')).toThrow('Invalid handoff');
  expectSameInAnyOrder(chat.entries, buildHandoffs);

  // Two answers in the same place spoil those of one person, a deleted one spoils all.
  chat.say(vera, chat.entries.at(-1)!.message.text, { replyTo: accepted.message.replyTo! });
  expect([...chat.thread.conflicts]).toEqual([vera]);
  expect(() => chat.respond(vera, 'accept')).toThrow('Handoff unavailable');
  expectSameInAnyOrder(chat.entries, buildHandoffs);
  chat.entries = chat.without(accepted);
  expect(chat.thread).toMatchObject({ incomplete: true, conflicts: new Set([boris, vera]), responses: new Map() });
});

test('a bag can’t be answered while something that it lists is gone or something else', () => {
  const deleted = new PlayedHandoff().bag();
  deleted.entries = deleted.without(deleted.item);
  const twice = new PlayedHandoff().bag();
  twice.entries.push(twice.item);
  const foreign = new PlayedHandoff();
  foreign.bag('text', foreign.say(boris, 'Не её').message.id);
  for (const chat of [deleted, twice, foreign, new PlayedHandoff().bag('voice')]) {
    expect(chat.thread.items).toEqual([undefined]);
    expect(() => chat.respond(boris, 'accept')).toThrow('Handoff unavailable');
  }
});
