/*
 * Builds a modal `dialog` element for each alert and shows it at once, with a style sheet that the
 * first call adds to the page. A click leads straight to the closing step; Escape and "back" lead
 * there only if one of the buttons can stand for them. That step marks the dialog as answered and
 * removes it before the button's own callback runs.
 */
import type { AlertButton } from './alert-dialog';
import { takeBackRequest } from './back-request';

const STYLE = `
.rivu-alert { box-sizing: border-box; width: min(360px, calc(100vw - 48px)); max-height: calc(100vh - 48px);
  overflow: auto; padding: 22px; border: 0; border-radius: 20px; background: #fff; color: #1d1b20;
  font: 16px/1.4 system-ui, sans-serif; box-shadow: 0 12px 48px #0004; overflow-wrap: anywhere; }
.rivu-alert::backdrop { background: #0007; }
.rivu-alert h2 { margin: 0; font-size: 19px; }
.rivu-alert p { margin: 10px 0 0; white-space: pre-wrap; user-select: text; }
.rivu-alert div { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
.rivu-alert button { min-height: 44px; padding: 8px 16px; border: 0; border-radius: 12px; background: #eceaf1;
  color: inherit; font: inherit; font-weight: 600; cursor: pointer; }
.rivu-alert button[data-kind=destructive] { background: #fde7e6; color: #a4161a; }
.rivu-alert button:focus-visible { outline: 3px solid #4263eb; outline-offset: 2px; }
`;

/**
 * Keeps element ids apart when several dialogs are open, so that each is labelled by its own title
 * and text.
 */
let count = 0;

function part<Name extends keyof HTMLElementTagNameMap>(name: Name, text: string): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  // Markup in a title or message appears as plain text and isn't parsed.
  element.textContent = text;
  return element;
}

export function showAlert(title: string, message?: string, buttons?: readonly AlertButton[]): void {
  if (!document.getElementById('rivu-alert-style')) {
    const style = part('style', STYLE);
    style.id = 'rivu-alert-style';
    document.head.append(style);
  }
  // An empty list counts as none, since a dialog without buttons could not be answered.
  const choices = buttons?.length ? buttons : [{ text: 'OK' }];
  const id = `rivu-alert-${++count}`;
  const dialog = document.createElement('dialog');
  dialog.className = 'rivu-alert';
  dialog.setAttribute('role', 'alertdialog');
  dialog.setAttribute('aria-labelledby', `${id}-title`);
  const heading = part('h2', title);
  heading.id = `${id}-title`;
  dialog.append(heading);
  if (message) {
    const text = part('p', message);
    text.id = `${id}-text`;
    dialog.setAttribute('aria-describedby', text.id);
    dialog.append(text);
  }
  let answered = false;
  const choose = (choice: AlertButton) => {
    // Must be set before the close event arrives, whose listener would otherwise show the dialog
    // again.
    answered = true;
    endBack();
    dialog.close();
    dialog.remove();
    // Comes last, so a callback that opens another alert finds this one gone.
    choice.onPress?.();
  };
  const row = document.createElement('div');
  for (const choice of choices) {
    const button = part('button', choice.text);
    button.type = 'button';
    button.dataset.kind = choice.style ?? 'default';
    button.addEventListener('click', () => choose(choice));
    row.append(button);
  }
  dialog.append(row);
  // Escape and "back" mean "cancel"; a question without that answer stays open.
  const cancel = () => {
    // A single button is taken whatever its style. With two buttons and no `cancel` style among
    // them, nothing is found and the dialog stays.
    const way = choices.length === 1 ? choices[0] : choices.find(choice => choice.style === 'cancel');
    if (way) choose(way);
  };
  const endBack = takeBackRequest(cancel, Number.POSITIVE_INFINITY);
  dialog.addEventListener('cancel', event => {
    // Keeps the browser from closing the dialog by itself, because `cancel` may find no answer.
    event.preventDefault();
    cancel();
  });
  // Browsers let nobody refuse a second Escape.
  dialog.addEventListener('close', () => {
    if (!answered) dialog.showModal();
  });
  // `showModal` throws for an element outside the document, so this comes first.
  document.body.append(dialog);
  dialog.showModal();
}
