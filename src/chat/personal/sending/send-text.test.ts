/*
 * Runs texts and recordings through a chat with a fake server and compares three views of each
 * send: what the chat shows, what the server received and what is left on the device's disk.
 * Failures are made by number: a chosen write fails once or kills the app, which stops the send
 * between two steps. A second chat started on the same server and disk then plays the next run of
 * the app. Many tests also send a later text, to prove that a stuck one holds up nobody.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { device, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import type { MessageOptions } from '@/model/messages/message-records';
import { openUnsent, readComposerTextRecovery } from '@/model/messages/unsent/pending-text';
import type { ComposerSubmission } from '../../outgoing-intent';
import { cutAtEachWrite, newServer, startChat } from '../changes/peer-server.fixture';
import { idOf, newChat, newFriend, text } from '../conversation/conversation.fixture';

const LENGTH = 'Сообщение должно содержать от 1 до 4 000 символов.';
const recording = { mime: 'audio/mp4', duration: 2, bytes: 3, base64: 'AAEC' } as const;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/**
 * What the composer hands over with a text. `accepted` is called with the id during the send, and
 * a test can make it throw to have the composer refuse the text.
 */
function submission(accepted: (id: string) => void = () => {}): ComposerSubmission {
  return { draft: { owner: '', target: 'personal:', stamp: 'draft-1' }, accepted };
}

// Blanks are cut before the length is checked, so 4000 letters pass, 4001 fail, and blanks alone
// count as 0. The last row quotes an author who is not one of the two people of the chat.
test.each<[text: string, options: MessageOptions, refused?: string]>([
  ['  Hello \n', {}],
  ['a'.repeat(4000), {}],
  ['a'.repeat(4001), {}, LENGTH],
  [' \n ', {}, LENGTH],
  ['Hello', { replyTo: { id: idOf(1), author: 'b'.repeat(64), text: 'Hi' } }, 'Неверная цитата сообщения.'],
])(
  'a text is sent without the blanks around it, or refused before it takes a place (%#)',
  async (written, options, refused) => {
    const { chat, received } = await startChat(newServer());
    const sent = chat.sendText(written, undefined, options);
    if (refused) await expect(sent).rejects.toThrow(refused);
    // The content is parsed before a place is reserved. A refused text that had taken a place
    // would hold this one up.
    await chat.sendText('Next');
    expect(received().map(({ data }) => data.text)).toEqual(refused ? ['Next'] : [written.trim(), 'Next']);
  },
);

test('a text of the composer shows before anything is written, and goes when the composer takes it back', async () => {
  const { chat, shown, received } = await startChat(newServer());
  const records = device.disk.size;
  const sent = chat.sendText('Hello', undefined, {}, submission());
  // Nothing is awaited between the call and this check, so the text must be staged synchronously.
  // That works only while `SECURE_MESSAGING_REQUIRED` is off, because `sendText` otherwise awaits
  // before it reaches `submit`.
  expect([shown.messages.map(message => message.text), device.disk.size]).toEqual([['Hello'], records]);
  await sent;

  // A throw from `accepted` must undo the staging and free the place: the text vanishes, and
  // "Next" still leaves.
  const refusing = submission(() => {
    throw new Error('The chat is closing');
  });
  await expect(chat.sendText('Another', undefined, {}, refusing)).rejects.toThrow('The chat is closing');
  await chat.sendText('Next');
  expect(shown.messages.map(message => message.text)).toEqual(['Hello', 'Next']);
  expect(received()).toHaveLength(2);
});

// Write 0 is the recovery record made by `keep`, write 1 comes when the history is stored. After a
// failure of write 0 the text is only in memory, hence the warning not to close the app.
test.each([
  [0, /^Не удалось сохранить сообщение\. .* не закрывая приложение\.$/],
  [1, 'The write failed'],
])(
  'a text that can not be stored says why, lets later ones pass, and leaves when it is sent again (%i)',
  async (write, why) => {
    const { chat, shown, received } = await startChat(newServer());
    await withFailingWrite(write, 'one failure', () => chat.sendText('Hello', undefined, {}, submission()));
    const { id } = shown.messages[0]!;
    expect(chat.outgoingError(id)).toMatch(why);
    await chat.sendText('Next');
    await chat.retry(id);
    // The failed text keeps its position on the screen, though the server gets it after "Next".
    expect(shown.messages.map(message => message.text)).toEqual(['Hello', 'Next']);
    expect(received().map(({ data }) => data.text)).toEqual(['Next', 'Hello']);
    expect(device.disk.has(chat.unsavedTexts.composerRecoveryKey)).toBe(false);
  },
);

test('a text whose app was killed before it was stored comes back for the user to send', async () => {
  const server = newServer();
  const { chat: before } = await startChat(server);
  // Write 0 has put the text into the recovery record, and the kill at write 1 keeps it out of the
  // history. Only the record can bring it back.
  await withFailingWrite(1, 'killed', () => before.sendText('Hello', undefined, {}, submission()));
  before.close();
  const textsOf = ({ unsavedTexts, identity }: typeof before) =>
    readComposerTextRecovery(openUnsent(device.disk.get(unsavedTexts.composerRecoveryKey)!, identity));
  const cutOff = textsOf(before)[0]!;
  // Same mode but another pair generation, so its binding does not match the chat's and the
  // restore has to skip it.
  const ofFormerPairing = { binding: `vps-relay:${idOf(7)}`, row: text(3, { status: 'pending' }) };
  device.disk.set(before.unsavedTexts.composerRecoveryKey, JSON.stringify([cutOff, ofFormerPairing]));

  const { chat, shown, received } = await startChat(server);
  expect(shown.messages.map(message => [message.text, chat.outgoingError(message.id)])).toEqual([
    ['Hello', 'Не доставлено'],
  ]);
  await chat.sendText('Next');
  await chat.retry(cutOff.row.id);
  expect(received().map(({ data }) => data.text)).toEqual(['Next', 'Hello']);
  // Sending the restored text removes its own entry alone. The entry of the other pairing stays in
  // the record.
  expect(textsOf(chat)).toEqual([ofFormerPairing]);
});

// Both scopes must end alike, since the server never got the text. The recovery record has to go
// as well, or the next start would show the deleted text again.
test.each(['me', 'all'] as const)('a text that could not be stored can be deleted (%s)', async scope => {
  const { chat, shown, received } = await startChat(newServer());
  await withFailingWrite(1, 'one failure', () => chat.sendText('Angry words', undefined, {}, submission()));
  const [text] = shown.messages;
  expect(chat.outgoingError(text!.id)).toBeDefined();
  await chat.deleteMessages([text!], scope);
  await chat.sendText('Kind words');
  expect(shown.messages.map(message => message.text)).toEqual(['Kind words']);
  expect(received()).toHaveLength(1);
  expect(device.disk.has(chat.unsavedTexts.composerRecoveryKey)).toBe(false);
});

// At revision 1 the pairing counts as the first, so `bindingsOf` also accepts the binding without
// a generation, under which the text was kept. At revision 3 it does not: nothing is shown, and
// the record stays on the disk untouched.
test.each([
  [1, ['Hello']],
  [3, []],
])(
  'a text to somebody known from a card alone comes back, too, once they are contacts for the first time (%i)',
  async (revision, texts) => {
    const server = newServer();
    const { chat: before, identity, friend } = await startChat(server);
    await withFailingWrite(1, 'killed', () => before.sendText('Hello', undefined, {}, submission()));
    before.close();
    await setPairState(identity.publicKey, friend.key, { epoch: idOf(1), active: true, cleaned: true, revision });

    const { chat, shown, received } = await startChat(server);
    expect(shown.messages.map(message => message.text)).toEqual(texts);
    for (const { id } of shown.messages) await chat.retry(id);
    expect(received().map(({ data }) => data.text)).toEqual(texts);
    expect(device.disk.has(chat.unsavedTexts.composerRecoveryKey)).toBe(texts.length === 0);
  },
);

test('a text leaves once, whichever write was the last: by itself as soon as the history has it', async () => {
  // A set keeps the order of insertion, so the final comparison also proves that the three
  // outcomes follow one another as the cut moves to later writes.
  const outcomes = new Set<string>();
  await cutAtEachWrite(
    'killed',
    newFriend(),
    ({ chat }) => chat.sendText('Hello', undefined, {}, submission()),
    async ({ chat, shown, received }) => {
      const [message] = shown.messages;
      // Nothing of it was written yet: the composer's draft has it.
      if (!message) return outcomes.add('draft');
      const waitsForUser = chat.outgoingError(message.id) === 'Не доставлено';
      outcomes.add(waitsForUser ? 'waits for the user' : 'leaves by itself');
      if (waitsForUser) await chat.retry(message.id);
      else chat.outbox.flushOutbox();
      // `flushOutbox` is not awaited here, so the status has to be polled.
      await vi.waitFor(() => expect(shown.messages.map(({ status }) => status)).toEqual(['queued']));
      expect(received().map(({ data }) => data.text)).toEqual(['Hello']);
    },
  );
  expect([...outcomes]).toEqual(['draft', 'waits for the user', 'leaves by itself']);
});

// The first record is no list. The second is well formed, but its row is from the peer, which
// `parsePendingMessage` refuses. Either way the error is reported and nothing is written.
test.each(['{}', JSON.stringify([{ binding: 'vps-relay:', row: text(1, { from: 'peer' }) }])])(
  'an unreadable record of such texts stays as it is (%s)',
  async record => {
    const { chat, shown } = await newChat();
    device.disk.set(chat.unsavedTexts.composerRecoveryKey, record);
    await chat.load();
    const failure = 'Не удалось прочитать черновик. Сохранённые данные не удалены.';
    expect([shown.messages, shown.errors]).toEqual([[], [failure]]);
    expect(device.disk.get(chat.unsavedTexts.composerRecoveryKey)).toBe(record);
  },
);

test('a recording keeps the place that it took when it began', async () => {
  const { chat, shown, received } = await startChat(newServer());
  const place = chat.reserveOutgoing();
  const later = chat.sendVoice(recording);
  // The later recording must be stored before the next step, so that its writes are not counted by
  // `withFailingWrite`.
  await vi.waitFor(() => expect(shown.messages).toHaveLength(1));
  await chat.sendText('A text meanwhile');

  await withFailingWrite(1, 'one failure', () => chat.sendVoice(recording, {}, undefined, place));
  // The file is saved before the history is written, so the failure must remove it again. A key
  // may remain, but only with null.
  expect([...device.blobs].filter(([key, held]) => key.includes(place.id) && held !== null)).toEqual([]);
  await chat.sendVoice(recording, {}, undefined, place);
  await later;
  // The text overtakes both recordings because it has its own lane. Among the recordings the
  // reserved place goes first, even after its failed attempt.
  expect(received().map(({ type, id }) => [type, id === place.id])).toEqual([
    ['text', false],
    ['voice', true],
    ['voice', false],
  ]);

  const cancelled = chat.reserveOutgoing();
  cancelled.cancel();
  await expect(chat.sendVoice(recording, {}, undefined, cancelled)).rejects.toThrow('Диалог закрыт.');
});
