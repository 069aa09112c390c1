/*
 * Drives the sending desk through several runs of the app within one test. A run ends when its
 * chat and its desk are closed, and the next begins with a new desk that looks at what the
 * key-value store still holds. To stop a run at a chosen moment, the tests block the attachment
 * queue with a long job or replace a method of the chat with one that hangs. Afterwards they check
 * that each message came once and in its place, and that `cached()` lists no copy that was left
 * behind.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { groupOf, newGroupChat, newHub, newPerson } from '@/chat/groups/groups.fixture';
import { writtenForOthers } from '@/chat/groups/sending/waiting-messages';
import { awaitLocalMessageSave } from '@/chat/local-save';
import { eventually, type FileServer, newFileServer, startChat } from '@/chat/media/file.fixture';
import { cached, jpeg, pickedFile } from '@/chat/media/prepare/photo.fixture';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { createRelay, plan } from '@/chat/media/streaming/transfer.fixture';
import { startVideoChat, videoDevice, videoServer } from '@/chat/media/video-chat.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { Conversation } from '@/chat/personal/conversation/conversation';
import { idOf, newFriend } from '@/chat/personal/conversation/conversation.fixture';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { pickedMediaSender, providePickedNotes, sendPicked } from '@/chat/send-picked';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import {
  enqueueAttachmentJob,
  pendingAttachmentJobs,
  removeAttachmentJob,
  retryAttachmentJob,
} from '@/core/storage/media/attachment-jobs';
import { markStreamedVideo } from '@/core/storage/media/streamed-video-marks';
import { files } from '@/platform/files';
import { incomingShares } from '@/platform/shared-content.memory';
import { collectSendings, type Sending } from './noted-sendings';
import { createSendingDesk } from './unfinished-sendings';

/**
 * Vitest moves `vi.mock` above the imports, so the map that its factory refers to has to be
 * created up there too.
 */
const groups = vi.hoisted(() => new Map<string, object>());
// The rest of the module stays real. Only the lookup of the runtime is replaced, so that a test
// decides which group chats are open by filling the map under their ids.
vi.mock('@/chat/groups/runtime/group-runtime', async importOriginal => ({
  ...(await importOriginal<object>()),
  retainedGroupRuntime: () => ({ conversations: groups }),
}));

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('a file whose copy is gone is not asked about', async () => {
  const { identity } = await startChat(newFileServer());
  const lost = await pickedFile('lost.pdf', new Uint8Array(100));
  incomingShares.share({ id: idOf(1), texts: ['From a friend'], files: [lost] });
  // Texts come before files in the items, so the empty object stands for the text and the file is
  // second.
  expect(await collectSendings(identity)).toMatchObject([{ items: [{}, { file: { name: 'lost.pdf' } }] }]);
  await files.remove(lost.uri);
  // `toMatchObject` also compares the length of arrays, so a single item here means that the file
  // was taken out and the text was kept. This sending has no `to`, which is why `collectSendings`
  // checks its copies at all.
  expect(await collectSendings(identity)).toMatchObject([{ items: [{ text: 'From a friend' }] }]);
});

/**
 * Begins a run: one open chat, a hub with just the three fields given here, and a desk that has
 * already looked once. The same server has to be passed again for a next run to carry on with it.
 */
async function startDesk(server: FileServer, start: () => ReturnType<typeof startChat> = () => startChat(server)) {
  const { chat, identity } = await start();
  const dialogs = new Map([[chat.peer, { initialized: true, conversation: chat }]]);
  const hub = { identity, dialogs, blocked: new Set() } as unknown as Messenger;
  // The callback writes into this object, and the same object is returned. `next.asked` therefore
  // shows the latest question, while a destructured `asked` keeps what it was when `startDesk`
  // returned.
  const started = { chat, hub, asked: undefined as Sending | undefined };
  const desk = createSendingDesk(hub, sending => {
    started.asked = sending;
  });
  await desk.look();
  return Object.assign(started, { desk, identity });
}

test('a shared file that was on its way when the profile was closed goes on with the next run, above a later text', async () => {
  const server = newFileServer();
  incomingShares.share({ id: idOf(1), texts: [], files: [await pickedFile('notes.pdf', new Uint8Array(100))] });
  const { chat, desk, asked } = await startDesk(server);
  // Keeps the file in the queue, so that the run can end before it is sent. Its scope is another
  // object than the chat, so it isn't counted among the jobs of the chat.
  const before = startLongJob({}, '');
  await desk.send(asked!, chat.peer);
  await eventually(() => expect(pendingAttachmentJobs(chat)).toHaveLength(1));
  await awaitLocalMessageSave(saved => chat.sendText('Read this', saved));
  chat.close();
  desk.close();
  // Removed only after the chat and the desk are closed, or this run would still send the file
  // itself.
  removeAttachmentJob(before);

  const next = await startDesk(server);
  const sent = [
    { status: 'queued', attachment: { name: 'notes.pdf' } },
    { status: 'queued', text: 'Read this' },
  ];
  await eventually(() => expect([next.chat.messages, cached()]).toMatchObject([sent, []]));
  // The recipient was stored with the sending, so the next run doesn't ask again.
  expect(next.asked).toBeUndefined();
  next.desk.close();
});

test('a chat tells of a file that it has shown as being sent, and whose copy is gone', async () => {
  const server = newFileServer();
  const { chat, desk, identity } = await startDesk(server);
  const file = await pickedFile('notes.pdf', new Uint8Array(100));
  // Only noted, not sent: this is the state in which an app is left that ends between the two.
  await desk.note(chat, [{ file, id: idOf(1) }]);
  chat.close();
  desk.close();
  await files.remove(file.uri);

  // This sending has a `to` other than the user's own key, so `collectSendings` keeps it even
  // without the copy. That leaves it to the chat to show a job with the error.
  const next = await startDesk(server);
  const [job] = await eventually(() => {
    const jobs = pendingAttachmentJobs(next.chat);
    expect(jobs).toMatchObject([{ name: 'notes.pdf', error: 'Файл больше не хранится. Выберите его ещё раз.' }]);
    return jobs;
  });
  // Removing the job is how the user gives the file up. The watch of the queue then finds no job
  // with its URI and reports the item as left, which clears the note.
  removeAttachmentJob(job!);
  await eventually(async () => expect(await collectSendings(identity)).toEqual([]));
  next.desk.close();
});

/** Holds up all others until it is removed. */
function startLongJob(scope: object, url: string) {
  // Settles only on abort, and by resolving, so taking the job away doesn't look like a failure.
  const work = (signal: AbortSignal) => new Promise<void>(resolve => signal.addEventListener('abort', () => resolve()));
  return enqueueAttachmentJob({ scope, url, name: '', kind: 'file', dispose() {}, work });
}

test('what a chat shows as being sent is sent once, also when the app ends right then', async () => {
  const server = newFileServer();
  const { chat, desk } = await startDesk(server);
  providePickedNotes(desk.note);
  // The provided function is kept outside the desk, so it has to be reset, or later tests would
  // note into a closed desk.
  onTestFinished(() => providePickedNotes(undefined));
  const before = startLongJob({}, '');
  const notes = { ...(await pickedFile('notes.pdf', new Uint8Array(100))), caption: 'Read this' };
  const covered = await pickedFile('covered.pdf', new Uint8Array(50));
  // Disposing of this copy deletes the file. The next run can send it only if the note has made a
  // copy of its own.
  const cleanCopy = { dispose: () => void files.remove(covered.uri) };
  const sending = sendPicked([notes, { ...covered, cleanCopy }], pickedMediaSender(chat));
  // Checked before the `await`: nothing may enter the queue until it is noted, or an end of the
  // app in between would lose what the chat already shows.
  expect(pendingAttachmentJobs(chat)).toEqual([]);
  await sending;
  expect(pendingAttachmentJobs(chat)).toHaveLength(2);
  await awaitLocalMessageSave(saved => chat.sendText('What do you think?', saved));
  chat.close();
  desk.close();
  removeAttachmentJob(before);

  const next = await startDesk(server);
  const sent = [
    { from: 'me', status: 'queued', attachment: { name: 'notes.pdf', caption: 'Read this' } },
    { from: 'me', status: 'queued', attachment: { name: 'covered.pdf' } },
    { from: 'me', status: 'queued', text: 'What do you think?' },
  ];
  await eventually(() => expect([next.chat.messages, cached()]).toMatchObject([sent, []]));
  next.chat.close();
  next.desk.close();
  // A third run finds the 3 messages and nothing to add or to ask, so the notes were cleared when
  // the second had sent the files.
  const last = await startDesk(server);
  expect([last.chat.messages.length, last.asked]).toEqual([3, undefined]);
  last.desk.close();
});

/** The app ends while the second file is being sent. */
function killAfterFirst(chat: OpenChat): () => void {
  // Bound before the spy takes its place, so the first call really sends. The second hangs until
  // `kill` rejects it, and later ones reach the real method again.
  const send = chat.sendAttachment.bind(chat);
  let kill = () => {};
  const killed = new Promise<void>((_, reject) => {
    kill = () => reject(new Error('Killed'));
  });
  vi.spyOn(chat, 'sendAttachment').mockImplementationOnce(send).mockReturnValueOnce(killed);
  return kill;
}

test('photos that are sent together stay together, also when the app ends after the first', async () => {
  const server = newFileServer();
  const { chat, desk } = await startDesk(server);
  providePickedNotes(desk.note);
  onTestFinished(() => providePickedNotes(undefined));
  const photos = await Promise.all(['1.jpg', '2.jpg'].map(name => pickedFile(name, jpeg(40, 30, 500))));
  const unchanged = photos.map(photo => ({ ...photo, originalMedia: true }));
  const kill = killAfterFirst(chat);
  await sendPicked(unchanged, pickedMediaSender(chat));
  await eventually(() => expect(chat.sendAttachment).toHaveBeenCalledTimes(2));
  chat.close();
  desk.close();
  // Comes after both are closed: the failure then reaches a run that is over, and must not change
  // what the next one finds.
  kill();

  const next = await startDesk(server);
  await eventually(() => expect(next.chat.messages).toHaveLength(2));
  const albums = next.chat.messages.map(({ attachment }) => attachment!.album);
  // The first photo was sent by one run and the second by the next. Still both carry the id of the
  // first message as that of the album, with the places 0 and 1 of 2.
  expect(albums).toEqual([0, 1].map(index => ({ id: next.chat.messages[0]!.id, index, count: 2 })));
  next.desk.close();
});

test('photos that another app shares come in albums, however many they are, also when the app ends after the first', async () => {
  const server = newFileServer();
  const photos = await Promise.all(
    Array.from({ length: 12 }, (_, place) => pickedFile(`${place}.jpg`, jpeg(40, 30, 500))),
  );
  incomingShares.share({ id: idOf(1), texts: [], files: photos.map(photo => ({ ...photo, originalMedia: true })) });
  const { chat, desk, asked } = await startDesk(server);
  const kill = killAfterFirst(chat);
  await desk.send(asked!, chat.peer);
  await eventually(() => expect(chat.sendAttachment).toHaveBeenCalledTimes(2));
  chat.close();
  desk.close();
  kill();

  const next = await startDesk(server);
  await eventually(() => expect(next.chat.messages).toHaveLength(12));
  const albums = next.chat.messages.map(({ attachment }) => attachment!.album!);
  // 12 photos make an album of 10 and one of 2. `slice(2)` leaves ten entries, [0, 10] to [9, 10],
  // and then come [0, 2] and [1, 2]; hence two different album ids.
  const places = [...photos.slice(2).map((_, index) => [index, 10]), [0, 2], [1, 2]];
  expect(albums.map(({ index, count }) => [index, count])).toEqual(places);
  expect(new Set(albums.map(({ id }) => id)).size).toBe(2);
  next.desk.close();
});

test('a video that waits for its turn is sent once, also when a phone draws the app anew meanwhile', async () => {
  const server = newFileServer();
  const { chat, desk, hub } = await startDesk(server);
  providePickedNotes(desk.note);
  onTestFinished(() => providePickedNotes(undefined));
  const sent: string[] = [];
  // Records each sending and reports it as saved at once, so that the names show how often the
  // video went out.
  Object.assign(chat, {
    async sendStreamingVideo({ source, saved }: { source: PickedFile; saved: () => void }) {
      sent.push(source.name);
      saved();
    },
  });
  vi.spyOn(chat, 'streamsVideo', 'get').mockReturnValue(true);
  const before = startLongJob({}, '');
  await sendPicked([await pickedFile('film.mp4', new Uint8Array(100))], pickedMediaSender(chat));
  // Only the desk is closed; the chat and its queue live on. What the queue has got is remembered
  // by the chat object, and closing the watch doesn't erase that, so the next desk follows the
  // waiting job instead of adding another.
  desk.close();
  const next = createSendingDesk(hub, () => {});
  await next.look();
  removeAttachmentJob(before);
  await eventually(() => expect([sent, cached()]).toEqual([['film.mp4'], []]));
  expect(pendingAttachmentJobs(chat)).toEqual([]);
  next.close();
});

test('a film of an earlier run is sent once, also when a phone draws the app anew as it begins', async () => {
  const relay = createRelay();
  const server = videoServer(newFriend(), relay);
  const startRun = () => startDesk(newFileServer(), () => startVideoChat(server, videoDevice(relay)));
  const { chat, desk } = await startRun();
  await desk.note(chat, [{ file: await pickedFile('film.mp4', new Uint8Array(plan.sourceBytes)), id: idOf(1) }]);
  chat.close();
  desk.close();

  const before = startLongJob({}, '');
  // This desk has already looked when it is closed, so it may be just about to hand over the film.
  // The one job expected below means that the second desk didn't hand it over again.
  const drawn = await startRun();
  drawn.desk.close();
  const next = createSendingDesk(drawn.hub, () => {});
  await next.look();
  await eventually(() => expect(pendingAttachmentJobs(drawn.chat)).toHaveLength(1));
  removeAttachmentJob(before);
  await eventually(() => expect([pendingAttachmentJobs(drawn.chat), cached()]).toEqual([[], []]));
  expect([drawn.chat.messages.length, await collectSendings(drawn.identity)]).toEqual([1, []]);
  next.close();
});

test('films that were still to be prepared as the app ended come once, above what was written after them', async () => {
  const relay = createRelay();
  const server = videoServer(newFriend(), relay);
  const device = videoDevice(relay);
  const startRun = () => startDesk(newFileServer(), () => startVideoChat(server, device));
  const { chat, desk } = await startRun();
  providePickedNotes(desk.note);
  onTestFinished(() => providePickedNotes(undefined));
  const before = startLongJob({}, '');
  const films = await Promise.all(['1.mp4', '2.mp4'].map(name => pickedFile(name, new Uint8Array(plan.sourceBytes))));
  // On the prototype, since each run opens a conversation of its own.
  const places = vi.spyOn(Conversation.prototype, 'reserveOutgoing');
  await sendPicked(films, pickedMediaSender(chat));
  await awaitLocalMessageSave(saved => chat.sendText('Look at the second one!', saved));
  /** The run ends while it encodes the first one. */
  const endEncoding = async ({ chat, desk }: Pick<Awaited<ReturnType<typeof startRun>>, 'chat' | 'desk'>) => {
    await eventually(() => expect(pendingAttachmentJobs(chat)).toHaveLength(2));
    // Each run reserves a place for both films, one after the other, so the last result but one
    // belongs to the first film of the current run.
    const { id } = places.mock.results.at(-2)!.value;
    await markStreamedVideo(chat.identity, chat.peer, 'me', id);
    chat.close();
    desk.close();
    return id;
  };
  // The elements are evaluated in order: the second run starts only when the first has ended.
  const begun = [await endEncoding({ chat, desk }), await endEncoding(await startRun())];

  // It ends, too, before it is noted that they are in the chat.
  const next = await startRun();
  await eventually(() => expect(pendingAttachmentJobs(next.chat)).toHaveLength(2));
  // With the desk closed, nobody watches the queue any more. The films are sent once the long job
  // is gone, but their notes stay, and the last run has to recognise the messages by itself.
  next.desk.close();
  removeAttachmentJob(before);
  const kinds = (run: typeof next) => run.chat.messages.map(({ attachment }) => attachment?.kind ?? 'text');
  await eventually(() => expect(kinds(next)).toEqual(['video', 'video', 'text']));
  next.chat.close();
  const last = await startRun();
  await eventually(() => expect(cached()).toEqual([]));
  // Still 3 messages and no job, and what the two broken runs had begun to encode was removed on
  // the device, in that order.
  expect([kinds(last).length, pendingAttachmentJobs(last.chat), device.removed]).toEqual([3, [], begun]);
  last.desk.close();
});

test('a file that ends the app each time waits for the user at last, and holds up no other', async () => {
  const server = newFileServer();
  incomingShares.share({
    id: idOf(1),
    texts: [],
    files: await Promise.all(['film.pdf', 'notes.pdf'].map(name => pickedFile(name, new Uint8Array(100)))),
  });
  let run = await startDesk(server);
  await run.desk.send(run.asked!, run.chat.peer);
  // Three runs are killed while sending. The last pass also starts the fourth, whose
  // `sendAttachment` is real, and that is the one checked below.
  for (let runs = 0; runs < 3; runs++) {
    let kill = () => {};
    const killed = new Promise<void>((_, reject) => {
      kill = () => reject(new Error('Killed'));
    });
    // Unlike `mockReturnValueOnce`, this holds for the whole run, so no file gets through before
    // it is killed.
    const sending = vi.spyOn(run.chat, 'sendAttachment').mockReturnValue(killed);
    await eventually(() => expect(sending).toHaveBeenCalled());
    run.chat.close();
    run.desk.close();
    kill();
    run = await startDesk(server);
  }
  const names = () => run.chat.messages.map(({ attachment }) => attachment!.name);
  const job = await eventually(() => {
    const [job, ...others] = pendingAttachmentJobs(run.chat);
    // film.pdf waits with an error and is the only job left, while notes.pdf behind it has been
    // sent.
    expect([job?.error, others, names()]).toEqual([expect.stringContaining('закрылось'), [], ['notes.pdf']]);
    return job!;
  });
  retryAttachmentJob(job);
  // The film is sent last but stands first: it has kept its place.
  await eventually(() => expect([names(), cached()]).toEqual([['film.pdf', 'notes.pdf'], []]));
  run.desk.close();
});

test('what is picked as the profile is being closed is left to its next run', async () => {
  const server = newFileServer();
  const { chat, desk } = await startDesk(server);
  providePickedNotes(desk.note);
  onTestFinished(() => providePickedNotes(undefined));
  const sending = sendPicked([await pickedFile('notes.pdf', new Uint8Array(100))], pickedMediaSender(chat));
  // Closed while `sendPicked` is still at work, as it hasn't been awaited. The file must be noted
  // all the same, but not enter the queue of the closed chat.
  chat.close();
  await sending;
  expect(pendingAttachmentJobs(chat)).toEqual([]);
  desk.close();
  const next = await startDesk(server);
  await eventually(() => expect([next.chat.messages.length, cached()]).toEqual([1, []]));
  next.desk.close();
});

test('on a full disk nothing is noted, and no half of a copy stays', async () => {
  const { chat, desk } = await startDesk(newFileServer());
  const covered = { ...(await pickedFile('covered.pdf', new Uint8Array(50))), cleanCopy: { dispose() {} } };
  // Leaves 20 of the 50 bytes at the target before it fails, as a disk does that fills up during
  // the copy.
  vi.spyOn(files, 'copy').mockImplementationOnce(async (_, to) => {
    await files.write(to, new Uint8Array(20));
    throw new Error('No space left on device');
  });
  expect(await desk.note(chat, [{ file: covered, id: idOf(1) }])).toBeUndefined();
  // The one file left is the picked one; the half copy is gone.
  expect(cached()).toHaveLength(1);
  desk.close();
});

test.each(['picked in', 'shared into'])('what was %s a group waits for an answer if others came since', async way => {
  const people = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')] as const;
  const { chat: left, hub, server } = await newGroupChat(people[0], groupOf(people.slice(0, 2)));
  const ask = vi.fn();
  const startRun = () => createSendingDesk({ identity: hub.identity, dialogs: new Map() } as unknown as Messenger, ask);
  const desk = startRun();
  const file = { ...(await pickedFile('notes.pdf', new Uint8Array(100))), caption: 'Read this' };
  // Has the URI of the file and the scope of this chat, so the watch of the queue takes the file
  // as still waiting and its note stays.
  const job = startLongJob(left, file.uri);
  const reply = { author: people[1].publicKey, id: idOf(1), text: 'Where?' };
  if (way === 'picked in') (await desk.note(left, [{ file, id: idOf(3) }], { replyTo: reply }))!.follow();
  else {
    groups.set(left.summary.id, left);
    incomingShares.share({ id: idOf(2), texts: [], files: [file] });
    await desk.look();
    await desk.send(ask.mock.lastCall![0], left.summary.id);
    // Forgets the question of this run, so that the check at the end concerns the next one only.
    ask.mockClear();
  }
  desk.close();
  hub.close();
  // The desk has to be closed by now: while it watches, a job that disappears means that its file
  // is done, and the note would be taken out.
  removeAttachmentJob(job);

  // Clara has joined since, so the audience noted with the file, Anna and Boris, is no longer the
  // whole group.
  server.groups = [groupOf(people, { revision: 2 })];
  const nextHub = await newHub(server.client);
  await nextHub.initialize();
  const chat = nextHub.conversations.get(left.summary.id)!;
  groups.set(chat.summary.id, chat);
  const next = startRun();
  await next.look();
  await eventually(() => expect(writtenForOthers(chat)).toHaveLength(1));
  const options = way === 'picked in' ? { replyTo: reply } : {};
  expect(writtenForOthers(chat)).toMatchObject([{ attachment: { caption: 'Read this' }, ...options }]);
  // `expect.anything()` matches all but null and undefined. The desk may report that there is
  // nothing to ask, but not a sending.
  expect(ask).not.toHaveBeenCalledWith(expect.anything());
  next.close();
});
