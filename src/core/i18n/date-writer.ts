import { locale } from './language';

/**
 * Writes times in the language of the interface. A phone takes longer to prepare a format than to draw a row, so each is
 * kept until the language or the device's time zone is another one.
 */
export function dateWriter(options: Intl.DateTimeFormatOptions): (time: number) => string {
  let format: Intl.DateTimeFormat | undefined;
  let madeFor = '';
  return time => {
    const needed = `${locale()} ${new Date().getTimezoneOffset()}`;
    if (!format || madeFor !== needed) format = new Intl.DateTimeFormat(locale(), options);
    madeFor = needed;
    return format.format(time);
  };
}

export const dateAndTime = dateWriter({
  day: '2-digit',
  month: '2-digit',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});
