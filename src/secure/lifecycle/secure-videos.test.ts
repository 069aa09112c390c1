import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { connectPhones } from '@/chat/personal/phones.fixture';
import { startSecureServer } from './phones.fixture';
import { endVideoPhones, pauseEncoders, startVideoPhone, type VideoPhone } from './video-phone.fixture';

let server: Awaited<ReturnType<typeof startSecureServer>>;
beforeAll(async () => {
  server = await startSecureServer();
});
afterAll(async () => {
  endVideoPhones();
  await server.close();
});

const shows = (phone: VideoPhone, other: VideoPhone, films: Awaited<ReturnType<VideoPhone['films']>>) =>
  vi.waitFor(async () => expect(await phone.films(other)).toEqual(films), 40_000);

test('a video in a secure chat can be played before its end has come, and arrives whole', async () => {
  const anna = await startVideoPhone('Anna', server);
  const boris = await startVideoPhone('Boris', server);
  await connectPhones(anna, boris);

  const goOn = pauseEncoders(4);
  const sending = anna.film(boris, 'Lake');
  await shows(boris, anna, { Lake: 'beginning' });
  goOn();
  await sending;
  await boris.film(anna, 'Sea');
  for (const [phone, other] of [
    [anna, boris],
    [boris, anna],
  ] as const) {
    await shows(phone, other, { Lake: 'whole', Sea: 'whole' });
  }
  for (const phone of [anna, boris]) phone.kill();
}, 120_000);
