/**
 * Whether a page may use the server: one that the server itself has delivered, or, on one machine, one that was opened
 * under the other loopback name. What isn't a browser page sends no origin.
 */
export function isAllowedOrigin(origin: string | undefined, host: string | undefined): boolean {
  if (origin === undefined) return true;
  try {
    const page = new URL(origin);
    return page.host === host || (isLoopback(page.hostname) && isLoopback(new URL(`http://${host}`).hostname));
  } catch {
    return false;
  }
}

/** Where a request comes from, as far as one person can change it: who has an IPv6 address has billions of them. */
export function networkOf(address = ''): string {
  const plain = address.replace(/^::ffff:(?=[\d.]+$)/, '');
  if (!plain.includes(':')) return plain;
  const [head = '', tail] = plain.split('::');
  const groups = head === '' ? [] : head.split(':');
  const left = tail === undefined ? 0 : 8 - groups.length - (tail === '' ? 0 : tail.split(':').length);
  return [...groups, ...Array<string>(left).fill('0'), ...(tail ?? '').split(':')].slice(0, 4).join(':');
}

/** The same behind a proxy on this machine. It adds the address at the end: what stands before that, anybody may have written. */
export function networkBehindProxy(address = '', forwardedFor = ''): string {
  const isProxy = isLoopback(address.replace('::ffff:', ''));
  const named = forwardedFor.split(',').at(-1)!.trim();
  // Some add the port, which is another one each time.
  return networkOf((isProxy && named.replace(/^([\d.]+):\d+$/, '$1')) || address);
}

export function isLoopback(host: string): boolean {
  return host === 'localhost' || host === '[::1]' || host === '::1' || /^127\.\d+\.\d+\.\d+$/.test(host);
}
