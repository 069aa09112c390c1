/** The address in its full form, if it is of one of these kinds. Others could start things in other apps, or scripts in this page. */
export function checkedLink(url: string, kinds: readonly string[]): string {
  let address: URL | undefined;
  try {
    address = new URL(url);
  } catch {}
  if (!address || !kinds.includes(address.protocol)) throw new Error('Не удалось открыть ссылку.');
  return address.href;
}
