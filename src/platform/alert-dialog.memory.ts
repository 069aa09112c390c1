import type { AlertButton } from './alert-dialog';

/** The dialogs that are open, the newest last. */
export const openAlerts: { title: string; message?: string; buttons: readonly AlertButton[] }[] = [];

export function showAlert(title: string, message?: string, buttons?: readonly AlertButton[]): void {
  openAlerts.push({ title, message, buttons: buttons?.length ? buttons : [{ text: 'OK' }] });
}

/** Presses a button of the newest dialog, which closes it. */
export function pressAlertButton(text: string): void {
  const button = openAlerts.at(-1)?.buttons.find(each => each.text === text);
  if (!button) throw new Error(`No dialog offers "${text}"`);
  openAlerts.pop();
  button.onPress?.();
}
