import { describe, expect, test } from 'vitest';
import { type ContactInvitation, makeInvitation, parseInvitation } from './invitation';
import { checkAccess, parseAccessLink, serverOrigin } from './server-access';

const token = 'a1'.repeat(32);
const url = 'https://rivu.test';
const invitation: ContactInvitation = {
  v: 1,
  name: 'Ада',
  publicKey: token,
  mode: 'vps-relay',
  access: { url, enrollment: token },
  pairing: { id: token, key: token },
};

test.each([
  [' https://Rivu.test:443/ ', url],
  ['http://127.0.0.1:8080', 'http://127.0.0.1:8080'],
  ['http://localhost', 'http://localhost'],
  ['http://rivu.test', undefined],
  ['http://[::1]', undefined],
  ['https://rivu.test/chat', undefined],
  ['https://rivu.test/?a', undefined],
  ['https://me@rivu.test', undefined],
])('server address %s', (address, origin) => {
  if (origin) expect(serverOrigin(address)).toBe(origin);
  else expect(() => serverOrigin(address)).toThrow('Нужен HTTPS-адрес');
});

test('an access holds one token at most, and an owner only with an enrollment', () => {
  expect(checkAccess({ url, enrollment: token, owner: true, more: 1 })).toEqual({
    url,
    enrollment: token,
    owner: true,
  });
  expect(checkAccess({ url, invite: token, owner: true })).toEqual({ url, invite: token });
  for (const wrong of [{ invite: token, enrollment: token }, { invite: '' }, { invite: null }, { enrollment: 'A' }]) {
    expect(() => checkAccess({ url, ...wrong })).toThrow('Личная ссылка повреждена');
  }
  const link = `https://any.test/x#access=${encodeURIComponent(JSON.stringify({ url, invite: token }))}`;
  expect(parseAccessLink(` ${link} `)).toEqual({ url, invite: token });
  expect(() => parseAccessLink(link.slice(0, -9))).toThrow('Нужна личная ссылка');
});

describe('invitations', () => {
  test('both forms say the same', () => {
    const link = makeInvitation(invitation, `${url}/`);
    const text = makeInvitation(invitation);
    expect(link).toMatch(/^https:\/\/rivu\.test\/open\.html#contact=%7B/);
    expect(text).toMatch(/^МАРН:%7B/);
    expect(parseInvitation(`\n${link} `)).toEqual(invitation);
    expect(parseInvitation(` ${text}\n`)).toEqual(invitation);
    expect(() => parseInvitation(text + ' '.repeat(8000))).toThrow('Приглашение не прочитано');
  });

  test.each([
    [{ name: ` ${'а'.repeat(38)} ` }, true],
    [{ name: 'а'.repeat(41) }, false],
    [{ name: '  ' }, false],
    [{ name: '\u202e\u200b' }, false],
    [{ name: 'А\tБ' }, false],
    [{ publicKey: '0'.repeat(64) }, false],
    [{ access: { url } }, false],
    [{ access: { url }, pairing: undefined }, true],
    [{ v: 2 }, false],
  ])('%j', (change, isValid) => {
    const text = `МАРН:${encodeURIComponent(JSON.stringify({ ...invitation, ...change }))}`;
    if (isValid) expect(parseInvitation(text).publicKey).toBe(token);
    else expect(() => parseInvitation(text)).toThrow('Приглашение не прочитано');
  });

  test('one of an older app asks for an update', () => {
    const old = encodeURIComponent(JSON.stringify({ ...invitation, mode: 'p2p-vps' }));
    expect(() => parseInvitation(`МАРН:${old}`)).toThrow('Это приглашение прежней версии');
  });
});
