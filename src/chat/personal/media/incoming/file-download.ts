import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import { type Attachment, parseFilePart } from '@/core/formats/attachment';
import { receiveAvailableMediaParts } from '@/core/formats/part-pipelines';
import { type PartGroupReader, type PartReader, receiveAttachment } from '@/core/storage/media/attachment-receive';
import { beginMediaReceiveProgress } from '@/core/storage/media/receive-progress';
import { beginMediaTransferTrace, type MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { guardTransfer } from '../../../media/transfer/transfer-guard';
import type { ChatCore } from '../../conversation/chat-core';
import { isStalled, type ProgressiveRead } from './progressive-read';

/** How the parts of a file can be read. */
export type DownloadOptions = {
  /** For a file that is still being uploaded. */
  readonly progressive?: ProgressiveRead;
  /** Its upload is known to be complete. */
  readonly ready?: boolean;
  /** Two parts in one request. */
  readonly takesBatches?: boolean;
  /** That of a letter, which shows nothing before it is opened. */
  readonly isKeptClosed?: boolean;
};

type Download = {
  readonly chat: ChatCore;
  readonly server: ServerClient;
  readonly id: string;
  readonly attachment: Attachment;
  readonly progressive: ProgressiveRead | undefined;
  readonly trace: MediaTransferTrace;
  readonly check: () => void;
};

const TOO_EARLY = 425;
const NOT_ACCEPTABLE = 406;

/** Fetches the file of a message or envelope of the peer. It is here whole afterwards, or not at all. */
export async function receiveFile(
  chat: ChatCore,
  { id }: Pick<PeerPacket, 'id'>,
  attachment: Attachment,
  { progressive, ready = false, takesBatches = false, isKeptClosed = false }: DownloadOptions = {},
): Promise<void> {
  const { server, identity, peer } = chat;
  if (!server) throw new Error('Сервер не подключён.');
  const { bytes, parts } = attachment;
  const check = guardTransfer(chat, 'Сервер изменился. Повторите загрузку.');
  const trace = beginMediaTransferTrace('receive', bytes);
  const progress = beginMediaReceiveProgress(chat, { from: 'peer', id }, bytes, parts);
  const readGroup = groupReader({ chat, server, id, attachment, progressive, trace, check }, takesBatches);
  try {
    await receiveAttachment(identity, peer, id, attachment, singleReader(readGroup), {
      signal: progressive?.signal ?? chat.historySignal(),
      // A part that was damaged here is fetched again: otherwise its file could never be had.
      strict: false,
      trace,
      onPart: progress.part,
      resume: ready,
      isKeptClosed,
      ...(progressive && { commit: (_signal, assertCurrent) => progressive.committed(assertCurrent) }),
      ...(takesBatches && { readGroup }),
    });
    progress.finish();
    trace.finish('ok');
  } catch (error) {
    // What has come stays on show until the sender goes on.
    if (!isStalled(error)) progress.fail();
    trace.finish(chat.closed ? 'cancelled' : 'error');
    throw error;
  }
}

function groupReader(download: Download, takesBatches: boolean): PartGroupReader {
  const { chat, server, id, progressive, trace, check } = download;
  let isBatching = takesBatches;
  return (missing, signal, assertCurrent, process, accept, fail) => {
    const options = { signal, progressive: progressive !== undefined };
    return receiveAvailableMediaParts<SealedBox, string>(missing, {
      signal,
      async current() {
        check();
        await assertCurrent();
      },
      fail,
      process,
      ...(progressive && {
        available: parts => progressive.available(parts, assertCurrent),
        refresh: progressive.refresh,
      }),
      pending: error => isRefusal(error, TOO_EARLY),
      async many(parts) {
        const boxes = await timed(trace, server.fileParts(chat.peer, id, parts, options));
        return boxes.map(box => ({ part: box.part, value: box }));
      },
      one: async index => (await timed(trace, server.filePart(chat.peer, id, index, options))) as SealedBox,
      enabled: () => isBatching,
      disable() {
        isBatching = false;
      },
      unsupported: error => isRefusal(error, NOT_ACCEPTABLE),
      open: (index, box) => openPart(download, index, box, signal),
      accept,
    });
  };
}

function singleReader(readGroup: PartGroupReader): PartReader {
  return async (index, signal, assertCurrent) => {
    let part = '';
    const accept = async (_index: number, base64: string) => {
      part = base64;
    };
    await readGroup(
      [index],
      signal,
      assertCurrent,
      step => step(),
      accept,
      () => {},
    );
    return part;
  };
}

async function openPart(
  { chat, id, attachment, trace }: Download,
  index: number,
  box: SealedBox,
  signal: AbortSignal,
): Promise<string> {
  const endOpen = trace.span('wire-open');
  const packet = await chat.hooks.mediaOpen(box, signal);
  endOpen();
  if (packet.type !== 'file-part' || packet.id !== id || packet.mode !== chat.mode) {
    throw new Error('Фрагмент относится к другому файлу.');
  }
  return parseFilePart(packet.data, attachment, index);
}

async function timed<Reply>(trace: MediaTransferTrace, request: Promise<Reply>): Promise<Reply> {
  const endNetwork = trace.span('network');
  try {
    return await request;
  } finally {
    endNetwork();
  }
}

function isRefusal(error: unknown, status: number): boolean {
  return error instanceof ServerRequestError && error.status === status;
}
