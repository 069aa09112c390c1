/*
 * Runs `RegistrationCall` against a mocked server on fake timers, from the first press to a proof
 * that runs out. Each test begins with `askForNumber`, then moves the clock with `pass` and counts
 * the questions to the server or looks at the screen.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { appState } from '@/platform/app-state.memory';
import { RegistrationCall } from './phone-call';

/**
 * `vi.mock` is moved above the imports, so the functions that its factory uses have to be made in
 * `vi.hoisted`, which runs early as well.
 */
const server = vi.hoisted(() => ({ request: vi.fn(), verify: vi.fn() }));
vi.mock('@/account/service/confirmation', () => ({
  requestRegistrationCall: server.request,
  verifyRegistrationCall: server.verify,
}));

beforeEach(() => {
  vi.useFakeTimers();
  applyLanguage('ru');
  server.request.mockReset().mockResolvedValue({ id: '1', numbers: ['+7 000 000-00-00'], expiresIn: 60 });
  server.verify.mockReset().mockResolvedValue({ confirmed: false, token: '', retryAfter: 0 });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The async variant lets promises settle between timers, and `act` applies the state updates that
 * they cause.
 */
const pass = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000));

async function askForNumber() {
  const onVerified = vi.fn();
  const states: string[] = [];
  const view = render(
    <RegistrationCall
      login="vera"
      phone="+7 (999) 123-45-67"
      email="vera@example.org"
      legal={undefined}
      ready
      disabled={false}
      onVerified={onVerified}
      onRequestStateChange={state => states.push(state)}
      locale="ru"
    />,
  );
  fireEvent.click(screen.getByRole('button', { name: 'Получить проверочный номер' }));
  // No time passes, but the server's answer and the first question after it are settled before the
  // test goes on.
  await pass(0);
  return { view, onVerified, states };
}

test('the server is asked at its own pace, and not while the app is away', async () => {
  const { view } = await askForNumber();
  expect(server.verify).toHaveBeenCalledTimes(1);
  await pass(3);
  expect(server.verify).toHaveBeenCalledTimes(2);
  // The third question, 3 seconds later, brings this answer. It asks for 9 seconds of patience, so
  // 6 seconds more leave the count at 3.
  server.verify.mockResolvedValue({ confirmed: false, token: '', retryAfter: 9 });
  await pass(3);
  await pass(6);
  expect(server.verify).toHaveBeenCalledTimes(3);
  act(() => appState.change('background'));
  await pass(12);
  expect(server.verify).toHaveBeenCalledTimes(3);
  await act(async () => appState.change('active'));
  expect(server.verify).toHaveBeenCalledTimes(4);
  view.unmount();
});

test('a clock that is turned back stops neither the questions nor the next number', async () => {
  const { view } = await askForNumber();
  // A jump of 50 seconds, less than the 60 of `expiresIn`, leaves the questions running; the jump
  // of an hour below gives the number up.
  vi.setSystemTime(Date.now() - 50_000);
  await pass(3);
  expect(server.verify).toHaveBeenCalledTimes(2);
  vi.setSystemTime(Date.now() - 3_600_000);
  await pass(3);
  screen.getByRole('button', { name: 'Получить проверочный номер' });
  view.unmount();
});

test('a proof that runs out is taken back, and another number can be had', async () => {
  const { view, onVerified, states } = await askForNumber();
  server.verify.mockRejectedValueOnce(new Error('Нет ответа сервера.'));
  await pass(3);
  screen.getByText('Нет ответа сервера.');
  server.verify.mockResolvedValue({ confirmed: true, token: 'called', retryAfter: 0 });
  await pass(3);
  expect(onVerified.mock.calls).toEqual([['called']]);
  expect(screen.queryByText('Нет ответа сервера.')).toBeNull();
  // The end of the proof comes as an empty text through `onVerified`, and `states` gets no further
  // entry.
  await pass(60);
  expect(onVerified.mock.calls).toEqual([['called'], ['']]);
  expect(states).toEqual(['requesting', 'issued']);
  screen.getByRole('button', { name: 'Получить проверочный номер' });
  view.unmount();
});
