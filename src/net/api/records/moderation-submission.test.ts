import { beforeEach, expect, test, vi } from 'vitest';
import { ServerRequestError } from '../client/request-errors';
import { type ModerationRequest, moderationQuery } from './moderation';
import { ModerationSubmission } from './moderation-submission';

const id = 'cd'.repeat(16);
const key = 'ab'.repeat(32);
const fields = { groupId: id, groupEpoch: id, target: key, reason: 'spam', text: 'Rude.' } as const;
const changed = { ...fields, text: 'Very rude.' };
const isWanted = () => {};

let sent: ModerationRequest[];
let submission: ModerationSubmission;

beforeEach(() => {
  sent = [];
  const ids = ['1', '2', '3', '4'];
  submission = new ModerationSubmission(() => ids.shift()!.repeat(32));
});

const accepts = async (complaint: ModerationRequest) => {
  sent.push(complaint);
  return { id: complaint.id, duplicate: false };
};
const fails = (error: Error) => async (complaint: ModerationRequest) => {
  sent.push(complaint);
  throw error;
};

test('a complaint is on its way once, however often the button is pressed', async () => {
  const first = submission.submit(fields, accepts, isWanted);
  expect(submission.submit(changed, accepts, isWanted)).toBe(first);
  expect([sent.length, submission.editsLocked, submission.uncertain]).toEqual([0, true, true]);
  expect(await first).toEqual({ id: sent[0]!.id, duplicate: false });
  expect([sent.length, submission.editsLocked, submission.uncertain]).toEqual([1, false, false]);
});

test.each([
  ['a lost reply', new TypeError('network'), true],
  ['a time-out', new ServerRequestError('late', 408), true],
  ['a server out of order', new ServerRequestError('down', 502), true],
  ['a refusal', new ServerRequestError('no', 403), false],
])('after %s', async (_name, error, isUncertain) => {
  await expect(submission.submit(fields, fails(error), isWanted)).rejects.toBe(error);
  expect([submission.uncertain, submission.editsLocked]).toEqual([isUncertain, isUncertain]);
  if (isUncertain) {
    expect(() => submission.submit(changed, accepts, isWanted)).toThrow('Статус отправки неизвестен.');
    await submission.submit({ ...fields, text: ' Rude. ' }, accepts, isWanted);
    expect(sent[1]).toEqual(sent[0]);
  }
  await submission.submit(changed, accepts, isWanted);
  expect(sent.at(-1)!.id).not.toBe(sent[0]!.id);
});

test('nothing leaves once the complaint is no longer wanted, nor for a reply that confirms nothing', async () => {
  const refuse = (): void => {
    throw new Error('closed');
  };
  expect(() => submission.submit(fields, accepts, refuse)).toThrow('closed');
  expect(submission.uncertain).toBe(false);
  const closesMeanwhile = vi.fn(refuse).mockImplementationOnce(isWanted);
  await expect(submission.submit(fields, accepts, closesMeanwhile)).rejects.toThrow('closed');
  expect(sent).toEqual([]);
  await expect(submission.submit(fields, async () => ({}), isWanted)).rejects.toThrow('Не удалось подтвердить');
  expect(submission.uncertain).toBe(true);
});

test.each([
  [{ status: 'all', user: '', after: null }, ''],
  [{ limit: 50, after: 'a,b', status: 'open', user: key }, `?status=open&user=${key}&after=a%2Cb&limit=50`],
  [{ status: 'closed' }, 'Неверный статус жалобы.'],
  [{ user: id }, 'Неверный ключ пользователя.'],
  [{ after: 'a'.repeat(2001) }, 'Неверный указатель жалоб.'],
  [{ until: '1a' }, 'Неверный указатель жалоб.'],
  [{ limit: 51 }, 'Неверный размер страницы жалоб.'],
])('a list filtered by %j', (filter, expected) => {
  const query = () => moderationQuery(filter as object);
  if (expected.startsWith('Н')) expect(query).toThrow(expected);
  else expect(query()).toBe(expected);
});
