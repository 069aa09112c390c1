import { afterEach, expect, test, vi } from 'vitest';
import { addressOfPicked } from '@/platform/file-content';
import { savingStandIn } from './saving.web';

const device = navigator as { standalone?: boolean; share?: unknown };
afterEach(() => {
  delete device.standalone;
  delete device.share;
});

test('an app that was opened from its icon on an iPhone saves with the sheet, which people can close', async () => {
  const share = vi.fn(async (_data: ShareData) => {});
  Object.assign(device, { standalone: true, share });
  const uri = addressOfPicked(new File(['text'], 'plan.txt'));
  expect(await savingStandIn.saveFile(uri, 'plan.txt', 'text/plain')).toBe(true);
  expect(share.mock.calls[0]![0].files).toMatchObject([{ name: 'plan.txt', type: 'text/plain' }]);
  share.mockRejectedValue(new DOMException('', 'AbortError'));
  expect(await savingStandIn.saveFile(uri, 'plan.txt', 'text/plain')).toBe(false);
});
