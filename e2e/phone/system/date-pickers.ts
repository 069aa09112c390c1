import type { Modules } from './react-modules';
import type { Dialog, Surroundings } from './surroundings';

/** The system's calendar and clock. Their owner answers with a day or a time, as 1990-03-12 or 18:30, or with any word to leave them. */
export function datePickers({ dialogs }: Surroundings): Modules {
  const picker = (action: string, choose: (from: Date, numbers: number[]) => number) => ({
    open: ({ value }: { value: number }) =>
      new Promise(resolve => {
        const dialog: Dialog = {
          title: new Date(value).toString(),
          press(answer) {
            dialogs.splice(dialogs.indexOf(dialog), 1);
            const numbers = answer.match(/\d+/g)?.map(Number);
            resolve(numbers ? { action, timestamp: choose(new Date(value), numbers) } : { action: 'dismissedAction' });
          },
        };
        dialogs.push(dialog);
      }),
  });
  return {
    RNCDatePicker: picker('dateSetAction', (from, [year, month, day]) => from.setFullYear(year!, month! - 1, day)),
    RNCTimePicker: picker('timeSetAction', (from, [hour, minute]) => from.setHours(hour!, minute, 0, 0)),
    // The package wants them to be there.
    RNCMaterialDatePicker: {},
    RNCMaterialTimePicker: {},
  };
}
