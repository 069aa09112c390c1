/*
 * Plays out the life of a group challenge on several simulated phones, from a launch through the
 * answers to the message that ends it. Each test starts friends and a group, launches from the
 * first phone, and waits until the launch has reached another phone before anybody answers there.
 * Failures are staged by the helpers: one makes the check before a chosen step throw, another
 * holds sent messages back until they are released. Expectations are read from each phone's own
 * chat, so they show both what was written and what the others made of it.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { groupOfPhones, personOf, startFriends } from '@/chat/groups/phones.fixture';
import { digestFile } from '@/core/crypto/codecs';
import type { Attachment } from '@/core/formats/attachment';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import { challengePresentation } from '@/model/activities/challenge/presentation';
import { createChallengePlan } from '@/model/activities/challenge/steps';
import type { GroupMessage, MessageRef } from '@/model/messages/message-records';
import { endOverdueChallenges } from './overdue-ends';
import { challengeThread, chatEntries } from './put-steps';
import { answerChallenge, finishChallenge, launchChallenge } from './send-challenge';

/**
 * The digest is taken from the real bytes, so equal seeds give equal files and different seeds can
 * be told apart. The size in the metadata has to match the array length.
 */
async function photoOf(seed: number) {
  const bytes = new Uint8Array(99).fill(seed);
  const meta = { name: 'a.jpg', mime: 'image/jpeg', kind: 'image', bytes: 99, parts: 1, delivery: { v: 1 } };
  return { meta: { ...meta, digest: await digestFile(bytes) } as Attachment, bytes };
}

/** The phone is killed before the message with this number. */
function sendingIn(chat: GroupConversation, killedAt = Number.POSITIVE_INFINITY) {
  // Counts steps begun, not messages sent, because the writer reports progress before it calls
  // check. With killedAt 2 the third step pushes a third entry, 3 > 2 throws, and two steps are
  // through. A step found in the chat counts as well.
  const progress: string[] = [];
  const check = () => {
    if (progress.length > killedAt) throw new Error('Killed');
  };
  return { chat, check, progress, onProgress: (done: number, total: number) => void progress.push(`${done}/${total}`) };
}

/** What is written in the chat waits there until the function is called that it gives back. */
function holdBack(chat: GroupConversation): () => Promise<void> {
  const { api } = chat.hub;
  // Bound before the spy takes its place, so that requests let through reach the real method
  // instead of calling the spy again.
  const request = api.groupRequest.bind(api);
  const offline = vi.spyOn(api, 'groupRequest').mockImplementation((path, ...rest) => {
    // Sending alone fails. Other requests pass, so the phone can still learn of new members or
    // messages while its own wait.
    return path === '/api/groups/history/send' ? Promise.reject(new Error('Offline')) : request(path, ...rest);
  });
  return async () => {
    offline.mockRestore();
    // A retry may be refused, for instance after the membership has changed. Its failure is
    // swallowed so that the messages behind it get their turn.
    for (const { id, status } of chat.messages) if (status === 'pending') await chat.retry(id).catch(() => {});
  };
}

test('a start that is broken off anywhere goes on without a double or a hole, and the last answer ends it', async () => {
  const { phones } = await startFriends();
  const [anna, boris, vera] = phones;
  const groupId = await groupOfPhones(phones);
  const chat = await anna.chat(groupId);
  // The order differs from that of the phones on purpose: in ordered mode Vera has to answer
  // before Boris.
  const participants = [anna, vera, boris].map(({ key }) => key);
  const plan = createChallengePlan({
    groupId,
    title: 'Улыбка 🙂',
    description: 'Покажи',
    mode: 'ordered',
    participants,
    owner: anna.key,
  });
  const media = { first: await photoOf(1), example: await photoOf(2) };

  let root: MessageRef | undefined;
  // The second time it is the same challenge once more.
  for (const round of [1, 2]) {
    // Both rounds share one plan, so the second start would find the first one's root by its
    // content. Naming that root in priorRoots makes the writer pass over it and put a new one.
    const draft: ChallengeDraft = {
      plan,
      participants,
      first: media.first.meta,
      example: media.example.meta,
      priorRoots: root ? [root.id] : [],
    };
    for (const killedAt of [0, 1, 2, 3]) {
      await expect(launchChallenge(sendingIn(chat, killedAt), draft, media)).rejects.toThrow('Killed');
      // A start takes four messages: plan, example, one roster chunk and launch. In round 2 with
      // killedAt 2 that gives 4 + 2 = 6, which also shows that the steps found from the attempt
      // before were not written again.
      expect(chat.messages).toHaveLength((round - 1) * 4 + killedAt);
    }
    const sending = sendingIn(chat);
    // What stands in the chat needs no files any more.
    root = await launchChallenge(sending, draft, {});
    // Progress is told before a step is done, so the last report is 3/4 and not 4/4.
    expect(sending.progress).toEqual(['0/4', '1/4', '2/4', '3/4']);
  }
  expect(chat.messages).toHaveLength(8);
  const started = root!;
  expect(challengeThread(chat, started)).toMatchObject({ incomplete: false, participants, example: {} });

  const [theirs, hers] = await Promise.all([boris.chat(groupId), vera.chat(groupId)]);
  const answersIn = (each: GroupConversation) => challengeThread(each, started).contributions.length;
  await vi.waitFor(() => {
    for (const each of [theirs, hers]) expect(challengeThread(each, started).launch).toBeTruthy();
  });
  const answer = (each: GroupConversation) => answerChallenge(sendingIn(each), started, media.first, 'Вот');
  await expect(answer(theirs)).rejects.toThrow('not ready');
  // Two quick taps.
  await Promise.all([answer(hers), answer(hers)]);
  // The opening photo counts as Anna's contribution, so Vera's two taps have added just one.
  await vi.waitFor(() => expect(answersIn(theirs)).toBe(2));
  // The answer travels as an attachment; the first plain text after it belongs to the ending.
  // Boris's step therefore gets through and the finish breaks off, and the next call skips the
  // step and only finishes.
  const send = vi.spyOn(theirs, 'sendText').mockRejectedValueOnce(new Error('No room'));
  await expect(answer(theirs)).rejects.toThrow('No room');
  expect([send.mock.calls.length, answersIn(theirs)]).toEqual([1, 3]);
  await answer(theirs);
  await vi.waitFor(() => expect(challengeThread(chat, started).completion).toBeTruthy());
  const before = chat.messages.length;
  // The end stands there already, so finishing again resolves quietly and adds nothing.
  await finishChallenge(sendingIn(chat), started);
  expect(chat.messages).toHaveLength(before);
});

test('a step that was written before somebody came stays where it is, and its author takes another one', async () => {
  const { phones } = await startFriends();
  const [anna, boris, vera] = phones;
  const groupId = await groupOfPhones([anna, boris]);
  const [chat, theirs] = await Promise.all([anna.chat(groupId), boris.chat(groupId)]);
  const participants = [anna.key, boris.key];
  const task = { groupId, title: 'Улыбка', description: 'Покажи', mode: 'ordered', owner: anna.key } as const;
  const first = await photoOf(1);
  const draft = { participants, first: first.meta, example: null, priorRoots: [] };
  const plan = createChallengePlan({ ...task, participants });
  const root = await launchChallenge(sendingIn(chat), { ...draft, plan }, { first });
  await vi.waitFor(() => expect(challengeThread(theirs, root).launch).toBeTruthy());

  const sendAll = holdBack(theirs);
  const answer = () => answerChallenge(sendingIn(theirs), root, first, 'Вот');
  await answer();
  // The opening photo is an attachment too, but Anna's; the sender tells the two apart.
  const [refused] = theirs.messages.filter(({ attachment, from }) => attachment && from === 'me');
  await anna.groups.add(groupId, [personOf(vera)]);
  await vera.decide(groupId);
  for (const phone of phones) await phone.refresh();
  // Released only after Vera has joined and every phone has refreshed, so the answer arrives in a
  // group that is no longer the one it was written for.
  await sendAll();

  const { hidden } = challengePresentation(chatEntries(theirs), { groupId, members: theirs.summary.members });
  expect(challengeThread(theirs, root)).toMatchObject({ contributions: { length: 1 }, completed: false });
  // Though it doesn't count as a step, the message must remain visible as an ordinary one.
  expect(hidden).not.toContain(`${boris.key}:${refused!.id}`);
  await answer();
  // Else it could be sent by hand once the newcomer has left, and stand there twice.
  expect(theirs.messages.find(({ id }) => id === refused!.id)).toMatchObject({ deleted: true });
  await vi.waitFor(() => expect(challengeThread(chat, root).completion).toBeTruthy());
});

test('whoever answers last, after somebody has left, is done with that', async () => {
  const { phones } = await startFriends();
  const [anna, boris, vera] = phones;
  const groupId = await groupOfPhones(phones);
  const [chat, theirs] = await Promise.all([anna.chat(groupId), boris.chat(groupId)]);
  const participants = phones.map(({ key }) => key);
  const task = { groupId, title: 'Улыбка', description: 'Покажи', mode: 'free', owner: anna.key } as const;
  const first = await photoOf(1);
  const draft = { participants, first: first.meta, example: null, priorRoots: [] };
  const plan = createChallengePlan({ ...task, participants });
  const root = await launchChallenge(sendingIn(chat), { ...draft, plan }, { first });
  await vi.waitFor(() => expect(challengeThread(theirs, root).launch).toBeTruthy());
  await vera.groups.leave(groupId);
  await boris.refresh();
  // Vera's step is missing, so ending is left to the owner. The call has to resolve without trying
  // that, with two contributions: Anna's and Boris's.
  await answerChallenge(sendingIn(theirs), root, first, 'Вот');
  expect(challengeThread(theirs, root)).toMatchObject({ completed: true, contributions: { length: 2 } });
});

test('a challenge ends by itself where none of those who answered knew that all have, and its end stays deleted', async () => {
  const { phones } = await startFriends();
  const groupId = await groupOfPhones(phones);
  const chats = await Promise.all(phones.map(phone => phone.chat(groupId)));
  const [chat, ...others] = chats as [GroupConversation, ...GroupConversation[]];
  const participants = phones.map(({ key }) => key);
  const task = { groupId, title: 'Улыбка', description: 'Покажи', mode: 'free', owner: participants[0]! } as const;
  const first = await photoOf(1);
  const draft = { participants, first: first.meta, example: null, priorRoots: [] };
  const root = await launchChallenge(
    sendingIn(chat),
    { ...draft, plan: createChallengePlan({ ...task, participants }) },
    { first },
  );
  const threads = () => chats.map(each => challengeThread(each, root));
  await vi.waitFor(() => expect(threads().every(({ launch }) => launch)).toBe(true));
  const sendAll = others.map(holdBack);
  // Neither of the two sees the other's held answer: each knows of two steps out of three, so
  // neither writes the end.
  for (const each of others) await answerChallenge(sendingIn(each), root, first, 'Вот');
  for (const send of sendAll) await send();
  await vi.waitFor(() => expect(threads().every(({ completed }) => completed)).toBe(true));
  // Makes sure that the end seen below comes from endOverdueChallenges and not from an answer.
  expect(threads().some(({ completion }) => completion)).toBe(false);

  const ends = endOverdueChallenges(phones[1].groups, 20);
  onTestFinished(ends.close);
  await vi.waitFor(() => {
    ends.update();
    expect(threads().every(({ completion }) => completion)).toBe(true);
  });
  const [theirs] = others as [GroupConversation];
  // Counted before the deletion, since a deleted message keeps its place in the list. A new end
  // would make it longer.
  const count = theirs.messages.length;
  await theirs.deleteMessages([challengeThread(theirs, root).completion!.entry.message as GroupMessage]);
  ends.update();
  // That nothing happens can't be waited for with waitFor, which would pass at once; a fixed pause
  // gives a second end time to show up.
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(theirs.messages).toHaveLength(count);
});
