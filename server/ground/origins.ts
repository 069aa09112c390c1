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

export function isLoopback(host: string): boolean {
  return host === 'localhost' || host === '[::1]' || host === '::1' || /^127\.\d+\.\d+\.\d+$/.test(host);
}
