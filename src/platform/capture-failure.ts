import type { CapturePermission } from './device-permission';

export const REFUSED = {
  microphone: 'Разрешите доступ к микрофону в настройках устройства.',
  camera: 'Разрешите доступ к камере в настройках устройства.',
};
export const CAMERA_BUSY = 'Не удалось включить камеру. Возможно, она занята другим приложением.';
const MISSING = {
  microphone: 'Микрофон не предоставил звук.',
  camera: 'Камера не предоставила изображение.',
};

/** What the system says of a device that is missing, busy or not allowed is nothing for people to read. */
export async function fromDevice<Result>(device: CapturePermission, use: () => Promise<Result>): Promise<Result> {
  try {
    return await use();
  } catch (cause) {
    const name = (cause as { name?: unknown } | null)?.name;
    const isRefused = name === 'NotAllowedError' || name === 'SecurityError';
    throw new Error((isRefused ? REFUSED : MISSING)[device], { cause });
  }
}
