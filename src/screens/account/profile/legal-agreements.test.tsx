/*
 * Tests the legal documents against a fake server route whose answer each test can change. The
 * cases cover which ticks make a consent, which answers from the server are refused, and what is
 * shown outside the registration. Consent is observed through `onChange`, whose last call holds
 * whether one may go on and what was agreed to.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { LookProvider } from '@/ui/theme/look';
import { LegalAgreements } from './legal-agreements';

/**
 * The reply is made from the query of the request, so a test controls the answer and can also see
 * what was asked.
 */
const server = vi.hoisted(() => ({ reply: vi.fn() }));
vi.mock('@/net/route/server-route', () => ({
  serverFetch: async (address: string) => Response.json(server.reply(new URL(address).searchParams)),
}));

/**
 * Builds a valid answer that echoes the region and language asked for. `changes` are spread last
 * and win, so `{ region: 'eu' }` answers a Russian request with the wrong region.
 */
const edition =
  (changes: object = {}) =>
  (asked: URLSearchParams) => ({
    version: 7,
    digest: 'd',
    region: asked.get('region'),
    language: asked.get('language'),
    enabled: true,
    ready: true,
    documents: ['terms', 'privacy', 'data-consent'].map(id => ({ id, title: `About ${id}`, paragraphs: ['…'] })),
    ...changes,
  });

beforeEach(() => {
  applyLanguage('ru');
  // The reset drops the answer that an earlier test has set, and the valid one takes its place.
  server.reply.mockReset().mockImplementation(edition());
});

const onChange = vi.fn();
const show = async (registration = true) => {
  onChange.mockReset();
  // Outside the registration no `onChange` is passed, so nothing is reported there.
  const draw = () => <LegalAgreements registration={registration} onChange={registration ? onChange : undefined} />;
  const view = render(<LookProvider>{draw}</LookProvider>);
  await act(async () => {});
  return view;
};
/** Faster than they are drawn. */
const tickAll = () =>
  act(() => {
    // All the clicks fall into one act, so each tick has to build on those before it. Working from
    // the ticks last drawn would keep just one of them.
    for (const tick of screen.getAllByRole('checkbox')) tick.click();
  });

// The server sends three documents in both cases, but consent to data processing is asked for in
// the Russian region only, which leaves two ticks for German. German also gets the documents in
// English.
test.each([
  ['ru', 3, { region: 'ru', language: 'ru', dataConsent: true }],
  ['de', 2, { region: 'eu', language: 'en', dataConsent: false }],
] as const)('in “%s” %i ticks make the consent', async (language, ticks, consent) => {
  applyLanguage(language);
  const view = await show();
  expect(screen.getAllByRole('checkbox')).toHaveLength(ticks);
  const [terms] = screen.getAllByRole('checkbox');
  fireEvent.click(terms!);
  expect(onChange).toHaveBeenLastCalledWith(false, undefined);
  expect(terms!.getAttribute('aria-checked')).toBe('true');
  // Unticks by keyboard, and leaves nothing ticked: `tickAll` toggles, so a tick left here would
  // be taken off by it.
  fireEvent.keyDown(terms!, { key: ' ' });
  expect(terms!.getAttribute('aria-checked')).toBe('false');
  tickAll();
  expect(onChange).toHaveBeenLastCalledWith(true, { version: 7, digest: 'd', terms: true, privacy: true, ...consent });
  // Another language asks for other documents, and consent given to the former ones must not carry
  // over.
  await act(async () => applyLanguage(language === 'ru' ? 'fr' : 'ru'));
  expect(onChange).toHaveBeenLastCalledWith(false, undefined);
  view.unmount();
});

// Both cases show no ticks but differ in the result: without consent to ask for one may go on,
// with a draft one may not.
test.each([
  ['no consent is asked', { enabled: false }, true],
  ['a draft can’t be accepted', { ready: false }, false],
])('%s', async (_, changes, isReady) => {
  server.reply.mockImplementation(edition(changes));
  const view = await show();
  expect(screen.queryAllByRole('checkbox')).toHaveLength(0);
  expect(onChange).toHaveBeenLastCalledWith(isReady, undefined);
  view.unmount();
});

test('where the server has no documents, those who register hear nothing of them, and others that there are none', async () => {
  server.reply.mockImplementation(edition({ enabled: false, documents: [] }));
  const form = await show();
  expect(form.container.textContent).toBe('');
  // The form draws nothing, yet it still has to report that nothing is left to agree to, or the
  // registration would wait forever.
  expect(onChange).toHaveBeenLastCalledWith(true, undefined);
  form.unmount();
  const help = await show(false);
  screen.getByText('На этом сервере документов нет.');
  help.unmount();
});

// The request is for Russian in the Russian region, so the first two answer something else. The
// others have a digest that is no string, documents that are no list, and a document without
// paragraphs.
test.each([
  { region: 'eu' },
  { language: 'en' },
  { digest: 1 },
  { documents: {} },
  { documents: [{ id: 'terms', title: 'Terms' }] },
])('an answer with %j is refused, and can be asked for again', async changes => {
  server.reply.mockImplementation(edition(changes));
  const view = await show();
  screen.getByText('Не удалось загрузить документы.');
  server.reply.mockImplementation(edition());
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Попробовать снова' })));
  tickAll();
  // A working answer after the retry must lead to a full consent, not merely remove the error.
  expect(onChange.mock.lastCall?.[0]).toBe(true);
  view.unmount();
});

test('outside the registration people choose their region and only read', async () => {
  const view = await show(false);
  await act(async () => fireEvent.click(screen.getByRole('radio', { name: 'Европейский союз / ЕЭЗ' })));
  // Choosing a region changes the region alone; the language stays that of the app.
  expect(server.reply.mock.lastCall?.[0].toString()).toBe('region=eu&language=ru');
  expect(screen.queryAllByRole('checkbox')).toHaveLength(0);
  view.unmount();
});

test('a keyboard opens the documents, too', async () => {
  const view = await show();
  // The paragraph's text is found only after the reader has opened, so its presence shows that
  // Enter worked.
  fireEvent.keyDown(screen.getByRole('link', { name: 'About terms' }), { key: 'Enter' });
  expect(screen.queryByText('…')).not.toBeNull();
  view.unmount();
});
