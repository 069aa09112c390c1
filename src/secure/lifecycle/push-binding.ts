import { androidRuntime } from '@/native/android-runtime';
import type { ServerClient } from '@/net/api/client/server-client';

/** Tells the server which installation it wakes for a secure device. Phones that no push reaches have none. */
export async function bindSecureMessagingPush(client: ServerClient, device: string): Promise<void> {
  const installation = (await androidRuntime().pushRegistration?.())?.installation;
  if (installation) await client.secureMessagingBind(device, installation);
}
