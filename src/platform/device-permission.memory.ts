import type { CapturePermission } from './device-permission';

/** What a test's phone allows, what its owner would answer, and what was asked. */
export const devicePermissions = {
  granted: new Set<CapturePermission>(),
  willGrant: true,
  asked: [] as CapturePermission[],
};

export async function hasPermission(kind: CapturePermission): Promise<boolean> {
  return devicePermissions.granted.has(kind);
}

export async function askPermission(kind: CapturePermission): Promise<boolean> {
  devicePermissions.asked.push(kind);
  if (devicePermissions.willGrant) devicePermissions.granted.add(kind);
  return devicePermissions.willGrant;
}
