import { chromium } from 'playwright-core';
import { idOf } from '@/basics/numbered-ids.fixture';
import { GroupHub } from '@/chat/groups/hub/group-hub';
import { groupStorage } from '@/chat/groups/storage/group-storage';
import { hex } from '@/core/crypto/codecs';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { device, signedInDevice } from '@/core/crypto/profile/device.fixture';
import type { Group, GroupMember } from '@/model/messages/groups/group-record';
import { createGroupWire } from '@/model/messages/groups/group-wire';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { loadModules } from '../e2e/page-modules';
import { findChromium } from '../scripts/chromium';
import { timeComingTexts } from './coming-texts';
import { compare, judge, median, outcomes } from './compare';

// A text to a group of 50, against a bare loop that seals it for them, stores the same, all that is yet to leave sealed once more,
// and asks the server the same.

const identity = await signedInDevice();
const members = Array.from({ length: 50 }, (_, place): GroupMember => {
  const publicKey = place ? makeIdentity(randomBytes).publicKey : identity.publicKey;
  const role = place ? 'member' : 'admin';
  return { publicKey, name: `${place}`, role, epoch: idOf(place + 1), colorIndex: place, joinedAt: 1 };
});
const time = { createdAt: 1, updatedAt: 1 };
const group: Group = { id: idOf(100), title: 'Group', description: '', revision: 1, ...time, state: 'active', members };

let sequence = 0;
const answers = {
  '/api/groups/policy': () => ({ protocol: 2 }),
  '/api/groups/history/send': () => ({ seq: ++sequence, createdAt: 5, expiresAt: 9e12 }),
} as { [path: string]: () => unknown };
const server = {
  groupRequest: async (path: string, _body?: unknown) => answers[path]?.() ?? { items: [] },
  groupDirectory: async () => ({ groups: [group], version: '' }),
  close() {},
};
const hub = new GroupHub(identity, server as unknown as ServerClient, groupStorage, randomBytes);
await hub.initialize();
const chat = hub.conversations.get(group.id)!;
for (let sent = 0; sent < 100; sent++) await chat.sendText('Hello');

const head = [chat.historyKey, device.disk.get(chat.historyKey)!] as const;
const page = [...device.disk].find(([key]) => key.startsWith(`${chat.historyKey}:page:`))!;
async function sendBare(): Promise<void> {
  const messageId = hex(randomBytes(16));
  const content = { kind: 'text', messageId, time: Date.now(), data: { text: 'Hello' } } as const;
  const request = { groupId: group.id, revision: 1, epoch: idOf(1), members, ...content };
  await groupStorage.write([page, head], head);
  const wire = await createGroupWire(request, identity, randomBytes, groupStorage.digest);
  const outbox = `${chat.blobPrefix}outbox:${messageId}`;
  await groupStorage.blobGetOrSet(outbox, encryptLocal(wire, identity, randomBytes));
  await server.groupRequest('/api/groups/history/send', wire);
  await groupStorage.write([page, head], head);
  await groupStorage.blobRemove(outbox);
}
await compare('a text to a group of 50, against a bare loop', {
  wanted: 1,
  baseline: sendBare,
  candidate: () => chat.sendText('Hello'),
});
hub.close();

const coming = await timeComingTexts(identity, 200, 2000);
judge('ten texts come to a group of 200 after 2,000 own ones, against a bare loop', 1 / 7, coming);

// One more message in a real browser, on its disk: the page must never stand still for longer than a person notices.

declare const app: typeof import('./groups-in-page');

const LONGEST_HOLD = 50;

const browser = await chromium.launch({ executablePath: findChromium() });
try {
  const page = await browser.newPage();
  await page.route('**/*', route => route.fulfill({ contentType: 'text/html', body: '<!doctype html>' }));
  await page.goto('http://localhost/');
  await loadModules(page, 'app', `export * from './bench/groups-in-page';`);
  await page.evaluate(() => app.holdsAfter(99));
  for (const length of [100, 5000]) {
    // The longest of all are those in which the machine did something else.
    const hold = median(await page.evaluate(count => app.holdsAfter(count), length));
    const name = `the longest hold for one message after ${length}`;
    outcomes.push({ name, wanted: 1, ratio: LONGEST_HOLD / hold, baseline: LONGEST_HOLD, candidate: hold });
  }
} finally {
  await browser.close();
}
