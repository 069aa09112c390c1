import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { idOf } from '@/basics/numbered-ids.fixture';
import { Conversation } from '@/chat/personal/conversation/conversation';
import type { ConversationHooks } from '@/chat/personal/conversation/hooks';
import { makeIdentity } from '@/core/crypto/identity';
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { loadModules } from '../e2e/page-modules';
import { findChromium } from '../scripts/chromium';
import { compare, judge } from './compare';

// A whole text, from the call to the moment at which the server has it. The server answers at once.

const nothing = () => {};
const hooks = {
  mayAsk: async () => {},
  messages: nothing,
  status: nothing,
  error: nothing,
  call: nothing,
  offer: nothing,
} as unknown as ConversationHooks;

const identity = await signedInDevice();

async function openChat(length: number): Promise<Conversation> {
  const chat = new Conversation(identity, makeIdentity(randomBytes).publicKey, 'vps-relay', hooks);
  await chat.load();
  const messages = Array.from({ length }, (_, number): ChatMessage => {
    return {
      id: idOf(number),
      from: 'peer',
      text: `Сообщение ${number}`,
      status: 'delivered',
      time: 1000 * number + 1,
    };
  });
  await chat.serial(() => chat.commit(messages));
  chat.server = { send: async () => ({ ok: true }), close: nothing } as unknown as ServerClient;
  return chat;
}

const [short, long] = [await openChat(100), await openChat(10_000)];
await compare('one text after 10,000, against one after 100', {
  wanted: 1 / 1.5,
  baseline: () => short.sendText('Hello'),
  candidate: () => long.sendText('Hello'),
});
for (const chat of [short, long]) chat.close();

// A whole text, from the call to the history of the other side: in a real browser, on its disk. The rival seals and opens it,
// writes the same rows and sends the same request, without knowing why.

declare const app: typeof import('./text-in-page');

const server = createServer((request, response) => {
  const isPage = request.method === 'GET' && !request.url!.startsWith('/api/');
  response.setHeader('Content-Type', isPage ? 'text/html' : 'application/json');
  response.end(isPage ? '<!doctype html>' : '{"ok":true}');
});
await new Promise<void>(resolve => server.listen(0, 'localhost', resolve));
const profile = mkdtempSync(join(tmpdir(), 'chat-bench-'));
const browser = await chromium.launchPersistentContext(profile, { executablePath: findChromium() });
try {
  const page = await browser.newPage();
  await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/`);
  await loadModules(page, 'app', `export * from './bench/text-in-page';`);
  const times = await page.evaluate(() => app.sendTexts(200));
  judge('a text to the history of the other side, against its bare steps', 1 / 2, times.slice(50));
} finally {
  await browser.close();
  server.close();
  rmSync(profile, { recursive: true, force: true });
}
