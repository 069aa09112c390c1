/*
 * Pins the message that invites newcomers to install the app, and the address of the app for
 * browsers for each kind of server origin.
 */
import { expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { RIVU_DOMAIN_ORIGIN, RIVU_IP_ORIGIN } from '@/net/deployment';
import { installationMessage, webApplicationLink } from './invitation-texts';

test('newcomers get a link of its own line, and the way to the home screen of both kinds of phones', () => {
  applyLanguage('en');
  const link = 'https://rivu.example/web#invite=1';
  const blocks = installationMessage(link).split('\n\n');
  // The slice leaves out the opening and the closing sentence, so their wording can change without
  // breaking this test.
  expect(blocks).toHaveLength(5);
  expect(blocks.slice(1, 4)).toEqual([
    link,
    'iPhone / iPad: Safari → Share → Add to Home Screen',
    'Android: Chrome → ⋮ → Install',
  ]);
});

test.each([
  [RIVU_IP_ORIGIN, `${RIVU_DOMAIN_ORIGIN}/web`],
  [RIVU_DOMAIN_ORIGIN, `${RIVU_DOMAIN_ORIGIN}/web`],
  ['https://own.example', 'https://own.example/open.html?install=1'],
])('the app for browsers of %s is at %s', (origin, link) => {
  expect(webApplicationLink(origin)).toBe(link);
});
