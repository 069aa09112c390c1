import { buildInfo } from './build-info';

/** How this client names itself to the server. */
export const clientPlatform = 'android';

/** By these the server knows who asks, with which build, and which running copy of the app. */
export function clientHeaders({ token, instance }: { token: string; instance: string | undefined }) {
  return {
    Authorization: `Bearer ${token}`,
    'X-Roda-Client': clientPlatform,
    'X-Rivu-Version': buildInfo.version,
    'X-Rivu-Build': buildInfo.build,
    ...(instance && { 'X-Roda-Instance': instance }),
  };
}
