/*
 * Checks the activity window by what a person presses and sees: in which order “back” undoes
 * things, what a busy activity still allows, who names the head and who answers the bell.
 * Callbacks write short words into one shared list, which tells both whether something was called
 * and in which order. Every test mounts its page through `open`, which waits for the head, and
 * then looks at that list or at the screen.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { type ReactNode, useState } from 'react';
import { Pressable, Text } from 'react-native';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import {
  ActivityOverlay,
  useActivityBack,
  useActivityHeading,
  useActivityUpdateContent,
  useActivityUpdates,
} from './activity-host';
import { type ActivityScreenProps, ActivityWindow } from './activity-screen';
import { dressedActivity } from './activity-styles';

const said: string[] = [];
const say = (text: string) => () => void said.push(text);

beforeEach(async () => {
  // Emptied in place, because the functions from `say` push to this very array.
  said.length = 0;
  applyLanguage('ru');
  // A fixed look to start from, other than the `theatre` that the last test changes to, so that
  // there is a change to see.
  await dressedActivity('surprise').preference.save('print');
});

afterEach(cleanup);

const frame = { x: 0, y: 0, width: 412, height: 915 };
const metrics = { frame, insets: { top: 0, right: 0, bottom: 0, left: 0 } };

async function open(page: ReactNode, props: Partial<ActivityScreenProps> = {}) {
  render(
    <InsetsProvider initialMetrics={metrics}>
      <ActivityWindow service="surprise" onBack={say('left')} {...props}>
        {page}
      </ActivityWindow>
    </InsetsProvider>,
  );
  await screen.findByTestId('activity-chrome');
}

const isSeen = (text: string) => !!screen.queryByText(text);
const press = (testID: string) => fireEvent.click(screen.getByTestId(testID));
const pressBack = () => act(() => void document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })));

/** Asks something over the activity, and then has one step to go back by itself. */
function AskingPage() {
  const [isAsking, setAsking] = useState(true);
  // `push` returns the new length, so this is true only for the first entry: the page takes one
  // step back itself, and on the next call, when the length is 2, lets the activity be left.
  useActivityBack(() => said.push('page') === 1);
  return isAsking ? (
    <ActivityOverlay onClose={() => setAsking(false)}>
      <Text>Sure?</Text>
    </ActivityOverlay>
  ) : null;
}

test('“back” closes one layer at a time, then asks the page, and leaves last', async () => {
  await open(<AskingPage />);
  expect(isSeen('Sure?')).toBe(true);
  pressBack();
  // The list is still empty: the page isn't asked while a layer lies over it.
  expect([isSeen('Sure?'), said]).toEqual([false, []]);
  press('activity-theme-menu');
  expect(isSeen('Садовый стол')).toBe(true);
  pressBack();
  expect([isSeen('Садовый стол'), said]).toEqual([false, []]);
  pressBack();
  expect(said).toEqual(['page']);
  pressBack();
  expect(said).toEqual(['page', 'page', 'left']);
});

test('a busy activity closes what lies over it, and stays', async () => {
  await open(<Text>Page</Text>, { busy: true, overlay: <Text>Above</Text>, onOverlayClose: say('closed') });
  // The overlay is closed before `busy` is looked at, so only leaving is held back.
  pressBack();
  expect(said).toEqual(['closed']);
});

test('nobody leaves a busy activity', async () => {
  await open(<Text>Page</Text>, { busy: true });
  pressBack();
  press('activity-back');
  expect(said).toEqual([]);
});

function TitledPage({ title }: { title: string }) {
  useActivityHeading('form', title);
  return null;
}

function TitledPages() {
  const [step, setStep] = useState(0);
  return (
    <>
      <Pressable testID="next" onPress={() => setStep(step + 1)} />
      <TitledPage title={step ? 'First, renamed' : 'First'} />
      {step < 2 && <TitledPage title="Second" />}
    </>
  );
}

test('the page that came last names the head, and when it has gone the one before', async () => {
  await open(<TitledPages />);
  expect(isSeen('Second')).toBe(true);
  press('next');
  // A new title for the earlier page doesn't make it the latest, so “Second” still names the head.
  expect([isSeen('Second'), isSeen('First, renamed')]).toEqual([true, false]);
  press('next');
  expect(isSeen('First, renamed')).toBe(true);
});

function AnsweringPage() {
  useActivityUpdates(say('page'));
  return null;
}

test('the bell asks the page first', async () => {
  // There is news to show, so it is the page's answer alone that keeps the panel shut.
  await open(<AnsweringPage />, { scene: 'people', updates: <Text>News</Text> });
  press('activity-updates');
  expect([said, isSeen('News')]).toEqual([['page'], false]);
});

function PageWithNews() {
  const [count, setCount] = useState(1);
  useActivityUpdateContent(
    <Pressable testID="news" onPress={() => setCount(count + 1)}>
      <Text>{`News: ${count}`}</Text>
    </Pressable>,
  );
  return null;
}

test('news stay open while they change', async () => {
  await open(<PageWithNews />, { scene: 'people' });
  press('activity-updates');
  // Renders the page anew with a count of 2, which hands over new content while the panel is open.
  press('news');
  expect(isSeen('News: 2')).toBe(true);
  press('activity-close-updates');
  expect(isSeen('News: 2')).toBe(false);
});

test('another look dresses the activity at once, and closes the menu', async () => {
  await open(<Text>Page</Text>);
  press('activity-theme-menu');
  // Awaited, so that what the choice sets off is done before the screen is looked at.
  await act(async () => press('surprise-theme-theatre'));
  expect([!!screen.queryByTestId('activity-screen-surprise-theatre'), isSeen('Садовый стол')]).toEqual([true, false]);
});
