import { appState } from './app-state';
import { askPermission, type CapturePermission, hasPermission } from './device-permission';

/** Whether the app may use the device; asks where the answer isn't known. Out of sight it asks nothing, and may not. */
export async function requestPermission(device: CapturePermission): Promise<boolean> {
  if (await hasPermission(device)) return true;
  return appState.current === 'active' && askPermission(device);
}
