import { beforeEach, expect, test, vi } from 'vitest';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { VOICE_INLINE_MAX_BYTES, type VoiceMessage } from '@/core/formats/voice-message';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { AUDIENCE_CHANGED, GroupAudienceChangedError } from '../conversation/errors';
import { groupOf, newGroupChat, newPerson } from '../groups.fixture';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const group = groupOf([anna, boris]);
const checkpoint = {
  room: secureConversationId({ kind: 'group', groupId: group.id }),
  ...{ device: 'b'.repeat(32), epoch: 1, policyDigest: 'd'.repeat(64) },
};

/** The secure relay, which is not reached from here yet. */
const relay = vi.hoisted(() => ({ isOn: false, epoch: 1, sent: [] as unknown[][], uploads: 0 }));
vi.mock('@/secure/protocol/chat/active-rule', async original => ({
  ...(await original<object>()),
  checkSecureChat: async () => relay.isOn,
}));
vi.mock('@/secure/protocol/chat/sending', () => ({
  prepareSecureChat: async () => (relay.isOn ? { ...checkpoint, epoch: relay.epoch } : undefined),
  sendSecureChat: async (...args: unknown[]) => relay.sent.push(args) > 0,
}));

beforeEach(() => {
  Object.assign(relay, { isOn: true, epoch: 1, sent: [], uploads: 0 });
});

async function start() {
  const opened = await newGroupChat(anna, group);
  vi.spyOn(opened.hub, 'assertSecureAudience').mockResolvedValue();
  const request = vi.fn(async (path: string) => {
    if (path.endsWith('start')) relay.uploads++;
    return { uploaded: [], committed: false };
  });
  Object.assign(opened.server.client, { secureMessagingRequest: request });
  return opened;
}

function recordingOf(bytes: number): VoiceMessage {
  return { mime: 'audio/mp4', duration: 1000, bytes, base64: encodeMediaBase64(new Uint8Array(bytes)) };
}

test('in a secure group a text takes the secure road alone, for the members of its moment', async () => {
  const { chat, server } = await start();
  await chat.sendText('Hello');
  const [message] = chat.messages;
  expect(message).toMatchObject({ status: 'queued', secureCheckpoint: checkpoint });
  const data = { text: 'Hello', messageId: message!.id, recipients: [boris.publicKey] };
  const content = { type: 'text', time: message!.time, data: expect.objectContaining(data) };
  expect(relay.sent).toEqual([[anna.publicKey, chat.secureTarget, message!.id, content, true, checkpoint]]);
  expect(server.sent('/api/groups/history/send')).toEqual([]);
});

test.each([
  [VOICE_INLINE_MAX_BYTES, 0],
  [VOICE_INLINE_MAX_BYTES + 1, 1],
])('a recording of %d bytes is uploaded %d times before its message', async (bytes, uploads) => {
  const { chat } = await start();
  await chat.sendVoice(recordingOf(bytes));
  const [, , , content] = relay.sent[0] as [never, never, never, { data: { voice: object; secureMedia?: object } }];
  expect([relay.uploads, 'base64' in content.data.voice, content.data.secureMedia !== undefined]).toEqual([
    uploads,
    uploads === 0,
    uploads === 1,
  ]);
});

test('what was written before the group became secure is sealed for nobody again', async () => {
  const { chat, server } = await start();
  relay.isOn = false;
  server.answers['/api/groups/history/send'] = () => {
    throw new Error('Offline');
  };
  await expect(chat.sendText('Hello')).rejects.toThrow('Offline');
  relay.isOn = true;
  await expect(chat.retry(chat.messages[0]!.id)).rejects.toThrow('Старое сообщение сохранено.');
  expect([relay.sent, chat.messages[0]!.status]).toEqual([[], 'pending']);
});

test('what was written before the members changed is for those of now when its author sends it again', async () => {
  const { hub, chat } = await start();
  // They change right after it was stored.
  let isStored = false;
  vi.spyOn(hub, 'assertSecureAudience').mockImplementation(async (_group, { epoch }) => {
    if (isStored && epoch === 1) throw new GroupAudienceChangedError();
    isStored = true;
  });
  await expect(chat.sendText('Hello')).rejects.toThrow(AUDIENCE_CHANGED);
  relay.epoch = 2;
  await chat.retry(chat.messages[0]!.id);
  expect([relay.sent.length, chat.messages[0]!.status]).toEqual([1, 'queued']);
});
