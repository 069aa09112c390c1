/*
 * Plays the part of a friend whose secure chat opens a streamed video, and checks what this device
 * keeps in its history and on its disk. `receive` builds a message whose layers agree with one
 * another, then lets a test change one layer, so that a refusal can be traced to that layer. Each
 * message goes in through the chat's endpoint, so the checks of the header and the writing of
 * journal and card run together. The in-memory device is reset before each test, and the native
 * module answers with a ready status that names `tablet` as this device.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { provideNativeModule } from '@/native/find-module.memory';
import { secureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import { SecureChatRejectedError } from '@/secure/protocol/chat/received-message';
import { ID, plan } from '../../../media/streaming/transfer.fixture';
import { clearChat } from '../../changes/clear-chat';
import { cutAtEachWrite, newServer, startChat } from '../../changes/peer-server.fixture';
import type { Conversation } from '../../conversation/conversation';
import { newFriend } from '../../conversation/conversation.fixture';

const friend = newFriend();
/**
 * `phone` is the friend's sending device and `tablet` is this one. A descriptor that names
 * `tablet` as its sender is therefore well formed and still wrong.
 */
const [room, phone, tablet] = ['a'.repeat(64), 'b'.repeat(32), 'c'.repeat(32)];
const audience = { room, device: phone, epoch: 3, policyDigest: 'd'.repeat(64) };

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  // `readSecureHeader` takes the receiving device from this status and refuses the video when
  // there is none, so even the valid message needs it.
  const status = { instance: tablet, revision: 1, ready: true, fences: [], authorities: [], upgradedPeers: [] };
  provideNativeModule('RivuSecureMessaging', {
    status: async (owner: string) => JSON.stringify({ owner, device: { device: tablet }, ...status }),
  });
});
afterEach(() => provideNativeModule('RivuSecureMessaging', null));

/**
 * Each entry is spread last over its own layer, so it replaces just the fields that it names.
 */
type Changes = { manifest?: object; checkpoint?: object; descriptor?: object; attachment?: object; data?: object };

/** A friend begins to send a video to this device, and can lie at every place. */
function receive({ identity, secureTarget }: Conversation, changes: Changes = {}): Promise<void> {
  const { manifest, checkpoint, descriptor, attachment, data } = changes;
  const own = identity.publicKey;
  // A changed checkpoint goes into the header and the manifest, but not into the open descriptor.
  // With `epoch: 4` the sealed part says 4 while the descriptor still says 3.
  const binding = { ...audience, ...checkpoint };
  const facts = { v: 2, id: ID, sender: friend.key, recipient: own, kind: 'video', ...plan, ...manifest };
  const described = { ...facts, checkpoint: { protocol: 'secure-v3', ...binding } };
  const control = { v: 2, manifest: described, contentKey: 'c'.repeat(64) };
  const header = { checkpoint: binding, secureMediaV2Control: control };
  const { nonce, ciphertext } = friend.envelope(friend.packet(own, 'attachment', header, ID));
  // The checkpoint calls the sending device `device` and the descriptor calls it `senderDevice`,
  // hence the renaming.
  const { device: senderDevice, ...rest } = audience;
  const open = { v: 4, kind: 'secure-media-v2', id: ID, ...rest, senderDevice, control: { nonce, ciphertext } };
  // The receiver rebuilds this card from the manifest's name and reserved size, taking over only
  // the caption. Any other difference, such as a digest, must make it refuse.
  const shown = { ...mediaV2ProvisionalAttachment({ ...plan, caption: 'The lake' }), ...attachment };
  const said = { attachment: shown, secureMediaV2Open: { ...open, ...descriptor }, ...data };
  return secureChatEndpoint(own, secureTarget)!.receive({
    ...{ id: ID, room, sender: friend.key, senderDevice: phone, own: false, published: false },
    payload: { type: 'attachment', time: 1000, data: said },
  });
}

/**
 * Finds the stored journals, since their keys are the history key followed by
 * `:media-v2-incoming:` and the id.
 */
const recordsOf = () => [...device.disk.keys()].filter(key => key.includes(':media-v2-'));

test('a video whose header lies is refused for good, so that it holds back no other message', async () => {
  const { chat } = await startChat(newServer(friend));
  const statusStory = { id: ID, createdAt: 1000, expiresAt: 1000 + 86_400_000 };
  // The texts are pieces of the expected errors. The cases follow the order of the checks:
  // descriptor, audience, sealed control, manifest, card, and last the options of the message.
  const cases: [text: string, changes: Changes][] = [
    ['Повреждён MLS-заголовок', { descriptor: { v: 3 } }],
    ['Повреждён MLS-заголовок', { descriptor: { control: { nonce: '', ciphertext: '' } } }],
    ['относится к другой беседе', { descriptor: { room: 'e'.repeat(64) } }],
    ['относится к другой беседе', { descriptor: { senderDevice: tablet } }],
    ['Изменился состав', { checkpoint: { epoch: 4 } }],
    ['не совпадает с защищённым видео', { manifest: { id: 'f'.repeat(32) } }],
    ['не совпадает с защищённым видео', { manifest: { recipient: 'f'.repeat(64) } }],
    ['Неверный план', { manifest: { maxSegments: 1 } }],
    ['видео изменена', { attachment: { name: 'sea.mp4' } }],
    ['видео изменена', { attachment: { digest: 'd'.repeat(64) } }],
    ['потоковое видео не используется', { data: { statusStory } }],
  ];
  for (const [reason, changes] of cases) {
    const refusal = receive(chat, changes);
    // The class matters as much as the text: another kind of error would not show that the message
    // was refused for good.
    await expect(refusal, reason).rejects.toBeInstanceOf(SecureChatRejectedError);
    await expect(refusal).rejects.toThrow(reason);
  }
  // Every refusal comes before `keepHeader` runs, so there is neither a card nor a journal to
  // clean up.
  expect([chat.messages, recordsOf()]).toEqual([[], []]);
});

test('a video is shown with its message, which comes only once, and what another one says of it counts for nothing', async () => {
  const { chat } = await startChat(newServer(friend));
  await receive(chat);
  expect(chat.messages).toMatchObject([{ text: 'The lake', secureRoom: room, secureSender: phone }]);
  expect(recordsOf()).toHaveLength(1);
  await receive(chat);
  // One byte more is enough to make it another video. The second card is refused and the first
  // keeps its size, as the check after it shows.
  const other = { sourceBytes: plan.sourceBytes + 1 };
  await expect(receive(chat, { manifest: other })).rejects.toThrow('видео изменилась');
  expect(chat.messages).toMatchObject([{ mediaV2: { state: 'open', sourceBytes: plan.sourceBytes } }]);
  await chat.deleteMessages([{ id: ID, from: 'peer' }]);
  // The deleted message is still found in the history, so the repeated one ends there without a
  // new card or journal.
  await receive(chat);
  expect([chat.messages.filter(({ deleted }) => !deleted), recordsOf()]).toEqual([[], []]);
});

test.each(['deleted', 'cleared'])(
  'the sender of a video that is %s before it is here hears that it had come',
  async how => {
    const { chat } = await startChat(newServer(friend));
    await receive(chat);
    // Set only after the video was received, so that the calls counted are those that the deletion
    // or clearing makes.
    const receipt = vi.spyOn(chat.receipts, 'confirm');
    if (how === 'cleared') await clearChat(chat);
    else await chat.deleteMessages([{ id: ID, from: 'peer' }]);
    expect(receipt.mock.calls).toEqual([[ID, false, true]]);
  },
);

test.each(['killed', 'one failure'] as const)('a video is there whichever write was the last (%s)', async kind => {
  await cutAtEachWrite(
    kind,
    friend,
    ({ chat }) => receive(chat),
    async ({ chat }) => {
      // The sender repeats itself after the cut. If only the journal was written, it is replaced
      // and the card is added; if the card was there too, nothing changes. Either way one of each
      // remains.
      await receive(chat);
      expect(chat.messages).toMatchObject([{ mediaV2: { state: 'open' } }]);
      expect(recordsOf()).toHaveLength(1);
    },
  );
});
