/*
 * Brings streamed videos that stopped before their end to a settled state, working from the resume
 * record stored for each. `resume` chooses by that record: a cancellation is completed, a fully
 * encoded video only has its end confirmed, and anything else goes back to the runtime, which
 * either continues the transfer or has it sent anew. `finishDeliveredVideos` leads into the same
 * ending for videos the peer has confirmed. Both ways run through `changeRuns` under one key per
 * message.
 */
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import type { MediaV2OutgoingResume } from '../../media/outgoing/resume-record';
import type { MediaV2Runtime } from '../../media/runtime/native-runtime';
import type { MediaV2SenderControl } from '../../media/transfer/content-key';
import {
  type MediaV2FinalManifest,
  type MediaV2Plan,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
  parseMediaV2Plan,
} from '../../media/transfer/records';
import { retryMediaV2Finalize } from '../../media/transfer/retry';
import type { MediaV2AuthenticatedControl } from '../../media/transfer/sealed-headers';
import type { Conversation } from '../conversation/conversation';

export const resumeVideoOperations = {
  /**
   * Goes on with a streamed video that an earlier run of the app didn't send to its end. What can't go on begins anew as
   * another message, in the place of this one.
   */
  resumeMediaV2Outgoing(this: Conversation, id: string): Promise<void> {
    return this.changeRuns(`resume ${id}`, () => resume(this, id));
  },

  /**
   * The receipt of the peer may come when the server's answer was lost, or the app has ended before it. Such a video has
   * nothing left to be sent, and nobody would press a button for it.
   */
  finishDeliveredVideos(this: Conversation): void {
    for (const { id, from, deleted, status, mediaV2 } of this.messages) {
      // The contradiction to look for: the peer has confirmed the video, yet its own record still
      // says 'open'.
      const isStuck = from === 'me' && !deleted && status === 'delivered' && mediaV2?.state === 'open';
      if (isStuck && !this.messageRetries.has(id)) void finishDelivered(this, id);
    }
  },
};

/**
 * Without a `final` in the record nothing is done. A failure is swallowed, and as long as the
 * message stays 'delivered' and 'open', a later call of `finishDeliveredVideos` picks it up again.
 */
function finishDelivered(chat: Conversation, id: string): Promise<void> {
  const finish = async () => {
    const record = await chat.loadMediaV2Resume(id);
    if (record?.final) await finishEncoded(chat, id, { ...record, final: record.final });
  };
  return chat.changeRuns(`resume ${id}`, finish).catch(() => {});
}

async function resume(chat: Conversation, id: string): Promise<void> {
  const runtime = chat.hooks.mediaV2();
  const message = findMessage(chat.messages, { id, from: 'me' });
  if (!runtime || !message?.mediaV2 || !message.attachment || message.deleted) {
    throw new Error('Обновите Rivu: очередь потокового видео недоступна.');
  }
  const record = await chat.loadMediaV2Resume(id);
  if (!record) {
    throw new Error(
      'Не удалось автоматически восстановить отправку видео. Оставьте исходник на устройстве и обновите Rivu.',
    );
  }
  const signal = chat.historySignal();
  const { final, manifest, attachment, options, time } = record;
  // Comes before the check of `final`: a video that was encoded to its end and then cancelled must
  // not be finished as sent.
  if (record.terminalCancelPending || record.cancelled) return chat.finishMediaV2TerminalCancel(id, record, signal);
  if (final) return finishEncoded(chat, id, { ...record, final });

  const { mode, producer } = await runtime.resumeOutgoing({ transferId: id, signal });
  // The chat may have been closed while the runtime was answering.
  chat.assertOpen();
  if (mode === 'restart') {
    const { caption, delivery } = attachment;
    return chat.sendStreamingVideo({ source: producer, caption, delivery, options, replaces: id });
  }
  const plan = parseMediaV2Plan(await producer.inspect(signal));
  // The manifest was sealed with the plan of the first run. Segments cut by another plan would not
  // fit it, so a difference ends the attempt.
  if (!sameRecord(plan, planOf(record))) throw new Error('Нативная очередь видео изменилась после перезапуска.');
  const { checkpoint } = manifest;
  const video = { id, time, checkpoint, attachment, options, signal };
  const { transport, authenticated } = await chat.mediaV2OutgoingBinding(video);
  const crypto = reopenedControl(runtime, record, authenticated);
  await chat.createMediaV2Job({ ...video, plan, producer, crypto, transport }).run();
}

function planOf({ manifest }: MediaV2OutgoingResume): MediaV2Plan {
  // Takes off the fields that the manifest has beyond the plan. The rest passes the same parser as
  // the producer's plan, so that both sides are compared in one form.
  const { v, id, sender, recipient, kind, checkpoint, ...plan } = manifest;
  return parseMediaV2Plan(plan);
}

/** All was uploaded: what may be missing is that the server knows it. */
async function finishEncoded(
  chat: Conversation,
  id: string,
  record: MediaV2OutgoingResume & { final: MediaV2FinalManifest },
): Promise<void> {
  let isDelivered = false;
  if (record.finalBox) {
    const reply = await chat.recoverMediaV2Outgoing(id, record, chat.historySignal());
    isDelivered = reply.delivered;
    // An 'open' transfer that isn't delivered still has to be finalized; in any other case the
    // answer is enough. If finalizing throws, the resume record stays for another attempt.
    if (!reply.delivered && reply.state === 'open') await finalize(chat, id, record);
  }
  // The message is committed before the record is removed. If the app ends between the two, the
  // record is still there and this can run again; the other order could leave an open video with
  // nothing to resume from.
  await chat.commitMediaV2ResumeFinal(id, record, isDelivered ? 'delivered' : 'queued');
  await chat.removeMediaV2Resume(id);
}

async function finalize(
  chat: Conversation,
  id: string,
  { manifest, time, attachment, options, final, finalBox }: MediaV2OutgoingResume & { final: MediaV2FinalManifest },
): Promise<void> {
  const { checkpoint, sender, recipient } = manifest;
  const signal = chat.historySignal();
  const { transport } = await chat.mediaV2OutgoingBinding({ checkpoint, time, attachment, options, signal });
  const { actualBytes, actualSegments } = final;
  // `finalBox` is certain here because `finishEncoded` calls this only when the record has one.
  // The stored box is sent again, not a newly sealed one.
  const request = { sender, recipient, id, checkpoint, actualBytes, actualSegments, box: finalBox!, signal };
  await retryMediaV2Finalize(() => transport.finalize(request), signal);
}

/** The key that the transfer began with, and the header that was sealed then: the peer may have that already. */
function reopenedControl(
  { keys }: MediaV2Runtime,
  { manifest, box }: MediaV2OutgoingResume,
  authenticated: MediaV2AuthenticatedControl,
): MediaV2SenderControl {
  // Set by `begin` and compared in `finish`, so `begin` has to come first and only its handle is
  // accepted.
  let reopened: string | undefined;
  return {
    async begin(given, signal) {
      // The stored `box` is handed out in place of a new header, so the manifest given must equal
      // the one it was stored with.
      if (!sameRecord(parseMediaV2OpenManifest(given), manifest)) {
        throw new Error('Описание возобновлённого видео изменилось.');
      }
      reopened = await keys.reopenSenderKey({ transferId: manifest.id, signal });
      return { handle: reopened, box };
    },
    async finish(handle, final, signal) {
      if (handle !== reopened) throw new Error('Ключ возобновлённого видео изменился.');
      // Unlike the opening header, the final one is sealed now, as a record without `final` has
      // none to reuse.
      return authenticated.sealFinal({ v: 2, manifest: parseMediaV2FinalManifest(final) }, signal);
    },
    release: (handle, keep) => keys.release(handle, keep),
  };
}
