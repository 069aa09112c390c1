/*
 * Plays several phones against one server with a temporary folder, and checks that two devices of
 * one account come to know the same. `kill` stops a phone and gives back its state. Starting two
 * phones from that state makes them devices of the same person. What one of them misses while it
 * is off has to reach it later through the server.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from './phones.fixture';

test('whichever of two devices is off, it shows the same afterwards, and nothing waits at the server', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const anna = await newPhone('Anna', server);
  const boris = await newPhone('Boris', server);
  await connectPhones(anna, boris);
  await boris.dialog(anna);
  const signedIn = boris.kill();
  // A disk of its own, so that neither device sees what the other writes. It lacks the entries of
  // the badge installation, which the two must not share.
  const disk = new Map([...signedIn.disk].filter(([key]) => !key.startsWith('roda.badge-installation.')));
  const devices: [Phone, Phone] = [
    await startPhone('Phone', server, signedIn),
    await startPhone('Tab', server, { ...signedIn, disk }),
  ];
  const toBoris = (await anna.dialog(boris)).conversation;
  // What came from Anna and still stands, with ids and in order, so that two devices can be
  // compared as a whole.
  const shown = async (device: Phone) =>
    (await device.dialog(anna)).messages
      .filter(({ from, deleted }) => from === 'peer' && !deleted)
      .map(({ id, text, voice }) => [id, text, voice?.duration]);
  // Throws while the message is missing, as `waitFor` tries again only after an error.
  const find = (text: string) =>
    vi.waitFor(() => {
      const message = toBoris.messages.find(each => each.text === text);
      if (!message) throw new Error(`Anna has no “${text}”.`);
      return message;
    });

  for (const place of [0, 1]) {
    const awake = devices[1 - place]!;
    // Taken before anything is sent in this round: the device has to catch up on all of it.
    const left = devices[place]!.kill();
    await (await awake.dialog(anna)).conversation.sendText(`From ${awake.name}`);
    await toBoris.react(await find(`From ${awake.name}`), '❤️');
    await toBoris.sendText(`You are a fool ${place}`);
    await toBoris.sendText(`Can you pick me up at 7? ${place}`);
    await toBoris.sendVoice({ mime: 'audio/ogg', duration: 1000 + place, bytes: 3, base64: 'AAAA' });
    const foolish = await find(`You are a fool ${place}`);
    // The one that is awake must have the message before it is deleted. The other finds both the
    // message and its deletion when it starts.
    await vi.waitFor(async () => expect((await shown(awake)).map(([id]) => id)).toContain(foolish.id));
    await toBoris.deleteMessages([foolish], 'all');
    // Each round leaves a text and a voice message: 2 after the first, 4 after the second.
    await vi.waitFor(async () => expect(await shown(awake)).toHaveLength(2 * place + 2));
    devices[place] = await startPhone(devices[place]!.name, server, left);
    await vi.waitFor(async () => expect(await shown(devices[place]!)).toEqual(await shown(awake)));
  }
  for (const { hub } of devices) {
    // A device that hasn't acknowledged something would still find it here.
    await vi.waitFor(async () => expect(await hub.api!.inbox()).toEqual([]));
  }
  for (const phone of [anna, ...devices]) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
});

test('whoever was met on one device is heard on the other, too', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const signedIn = (await newPhone('Boris', server)).kill();
  const disk = new Map([...signedIn.disk].filter(([key]) => !key.startsWith('roda.badge-installation.')));
  // Created after the state was taken, so neither device knows her at first.
  const vera = await newPhone('Vera', server);
  const tab = await startPhone('Tab', server, { ...signedIn, disk });
  const phone = await startPhone('Phone', server, signedIn);
  const { syncAccount } = await import('@/account/vault/vault-sync');
  await connectPhones(phone, vera);
  // Vera met only the phone. This passes her on through the account before she writes, and the tab
  // has no other way to know her.
  await syncAccount();
  await (await vera.dialog(phone)).conversation.sendText('Nice to have met you');
  await vi.waitFor(async () => expect(await tab.texts(vera)).toEqual(['Nice to have met you']));
  for (const each of [vera, tab, phone]) each.kill();
  await server.close();
  await rm(folder, { recursive: true });
});
