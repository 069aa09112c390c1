/*
 * Draws sheets and tools into a document and checks what the back key closes, what stays within
 * reach and whether a tool becomes a layer or a window of its own. `pressBack` sends the key and
 * `calls` collects the handlers that ran. For tools, `press` opens one by its text and `layers`
 * reads the stack back from test ids and placeholders, so those are part of what is tested.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { type ReactNode, useState } from 'react';
import { Text, TextInput } from 'react-native';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import { NativeSheet, type NativeSheetProps } from './native-sheet';
import { TogetherToolModal, TogetherToolsPortal } from './tool-host';
import { TogetherToolSheet, TogetherToolsHostSheet } from './tool-sheet';

beforeEach(() => applyLanguage('ru'));
afterEach(cleanup);

const frame = { x: 0, y: 0, width: 412, height: 915 };
const metrics = { frame, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const draw = (content: ReactNode) => render(<InsetsProvider initialMetrics={metrics}>{content}</InsetsProvider>);

const pressBack = () => act(() => void document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })));

// `look` is spread last and so overrides the plain sheet. Three rows are busy, but only the one
// with neither an overlay nor a screen swallows the key.
test.each<[string, Partial<NativeSheetProps>, string[]]>([
  ['closes', {}, ['close']],
  ['a busy one stays', { busy: true }, []],
  ['only the overlay closes', { busy: true, overlay: <Text>Above</Text> }, ['overlay']],
  [
    'a screen of its own goes back',
    { busy: true, screen: { content: <Text>Camera</Text>, onBack: () => calls.push('screen') } },
    ['screen'],
  ],
])('the back key in a sheet: %s', (_, look, expected) => {
  // Emptied in place, because the handler in the table pushes to this very array.
  calls.length = 0;
  draw(
    <NativeSheet
      title="Sheet"
      onClose={() => calls.push('close')}
      onOverlayClose={() => calls.push('overlay')}
      {...look}
    >
      <Text>Body</Text>
    </NativeSheet>,
  );
  pressBack();
  expect(calls).toEqual(expected);
  expect(!!screen.queryByText('Body')).toBe(!look.screen);
});
/**
 * May stand below its use: the closures reach it only when a test runs, after the whole module was
 * evaluated.
 */
const calls: string[] = [];

test('a plain sheet can go back and close; a social one that can go back has its mark instead of the second', () => {
  const sheet = (social: boolean) => <NativeSheet title="Sheet" onClose={() => {}} onBack={() => {}} social={social} />;
  const { unmount } = draw(sheet(false));
  expect([!!screen.queryByLabelText('Назад'), !!screen.queryByLabelText('Закрыть')]).toEqual([true, true]);
  unmount();
  draw(sheet(true));
  expect([!!screen.queryByLabelText('Назад'), !!screen.queryByLabelText('Закрыть')]).toEqual([true, false]);
});

test('what lies below an overlay is out of reach', () => {
  draw(
    <NativeSheet title="Sheet" onClose={() => {}} overlay={<Text>Above</Text>}>
      <Text>Body</Text>
    </NativeSheet>,
  );
  expect(screen.getByText('Body').closest('[inert]')).not.toBeNull();
  expect(screen.getByText('Above').closest('[inert]')).toBeNull();
});

test('a tool that is open from the start is seen', () => {
  draw(
    <TogetherToolsPortal>
      <TogetherToolModal onRequestClose={() => {}}>
        <Text>Tool</Text>
      </TogetherToolModal>
    </TogetherToolsPortal>,
  );
  // Throws when nothing is found, and so is the check itself. The tool registers in a layout
  // effect, after the portal was first drawn without tools.
  screen.getByText('Tool');
});

/**
 * `close` is new at every draw, so an open tool registers again each time. Its token stays the
 * same, and the host updates the layer instead of adding one.
 */
function Tool({ name, children }: { name: string; children?: ReactNode }) {
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  return (
    <>
      <Text onPress={() => setIsOpen(true)}>{`Open ${name}`}</Text>
      {isOpen && (
        <TogetherToolModal onRequestClose={close}>
          <TextInput placeholder={name} />
          {children}
        </TogetherToolModal>
      )}
    </>
  );
}

const press = (text: string) => fireEvent.click(screen.getByText(text));
/**
 * The third part of `together-tool-covered-layer` is the state, `covered`; the first input gives
 * the name. Document order puts the lowest layer first.
 */
const layers = () =>
  [...document.querySelectorAll('[data-testid^=together-tool-]')].map(layer =>
    [layer.getAttribute('data-testid')?.split('-')[2], layer.querySelector('input')?.placeholder].join(' '),
  );

test('tools share the window of the outermost portal; closing one shows the one below as it was left', () => {
  draw(
    <TogetherToolsPortal>
      <TogetherToolsPortal>
        <Tool name="A">
          <Tool name="B" />
        </Tool>
      </TogetherToolsPortal>
    </TogetherToolsPortal>,
  );
  press('Open A');
  // The field is uncontrolled, so this text survives only if A's view is kept while B covers it.
  fireEvent.change(screen.getByPlaceholderText('A'), { target: { value: 'half a sentence' } });
  press('Open B');
  expect(layers()).toEqual(['covered A', 'active B']);
  pressBack();
  expect(layers()).toEqual(['active A']);
  expect((screen.getByPlaceholderText('A') as HTMLInputElement).value).toBe('half a sentence');
  pressBack();
  expect(layers()).toEqual([]);
});

test('inside a host sheet, and without any host, a tool opens in a window of its own', () => {
  draw(
    <TogetherToolsPortal>
      <TogetherToolsHostSheet title="Sheet" onClose={() => {}}>
        <Tool name="A" />
      </TogetherToolsHostSheet>
    </TogetherToolsPortal>,
  );
  press('Open A');
  // The field is there without a layer around it: the tool found no host and drew its own window.
  expect(layers()).toEqual([]);
  expect(screen.getByPlaceholderText('A')).toBeTruthy();
});

test.each([
  ['ru', 'Мессенджер для\nуютных компаний\u00a0♡'],
  ['de', 'Ein Messenger für gemütliche Runden\u00a0♡'],
])('a tool page ends with what the app is, in %s', (language, tagline) => {
  applyLanguage(language);
  draw(<TogetherToolSheet title="Tool" onClose={() => {}} />);
  expect(screen.getByTestId('together-brand-footer').textContent).toBe(tagline);
});
