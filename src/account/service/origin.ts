import { serverOrigin } from '@/net/api/access/server-access';
import { RIVU_ACCOUNT_ORIGIN } from '@/net/deployment';

/** The server that keeps the accounts. */
export function nativeServerOrigin(): string {
  return serverOrigin(RIVU_ACCOUNT_ORIGIN);
}
