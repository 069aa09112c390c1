import type { Attachment } from '@/core/formats/attachment';
import { beginMediaReceiveProgress, type MediaReceiveHandle } from '@/core/storage/media/receive-progress';
import { beginMediaTransferTrace, type MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';

/** How far a file has come, for the chat and for the record of transfers. */
export type ReceiveReport = {
  /** Something has to come over the network. Before that there is nothing to show. */
  begin(): void;
  part(index: number, bytes: number): void;
  span(phase: Parameters<MediaTransferTrace['span']>[0]): () => void;
  finish(): void;
  fail(result: 'cancelled' | 'error'): void;
};

/** `running` goes on with what a video has shown that was fetched ahead. Own files are fetched quietly. */
export function beginReceiveReport(
  chat: GroupCore,
  message: GroupMessage,
  { bytes, parts }: Attachment,
  running?: MediaReceiveHandle,
): ReceiveReport {
  const newTrace = () => beginMediaTransferTrace('receive', bytes);
  let progress = running;
  let trace = running && newTrace();
  const stored: [index: number, bytes: number][] = [];
  return {
    begin() {
      if (progress || message.from !== 'peer') return;
      trace = newTrace();
      progress = beginMediaReceiveProgress(chat, message, bytes, parts);
      for (const part of stored) progress.part(...part);
    },
    part(...part) {
      if (progress) progress.part(...part);
      else stored.push(part);
    },
    span: phase => trace?.span(phase) ?? (() => {}),
    finish() {
      progress?.finish();
      trace?.finish('ok');
    },
    fail(result) {
      progress?.fail();
      trace?.finish(result);
    },
  };
}
