/*
 * Runs the card list against the real job queue and drives it through enqueued jobs, clicks and
 * progress reports. Both tests use one scope object, so jobs must be cancelled after each of them.
 * The first follows a failing photo through removal, retry and sending the original; the second
 * feeds reports by hand and reads the progress bar.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { type AttachmentTask, cancelAttachmentJobs, enqueueAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { PendingAttachments } from './pending-attachments';

// The queries below look for the Russian texts, so the language has to be set before anything is
// rendered.
applyLanguage('ru');
const chat = {};
afterEach(() => {
  cleanup();
  cancelAttachmentJobs(chat);
});

/**
 * The async act also lets promises that the click started settle, so a retried job can fail or
 * finish before the next check.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

test('a photo that is too large can be sent as it is, or left', async () => {
  let isOriginal = false;
  const task: AttachmentTask = {
    scope: chat,
    name: 'lake.jpg',
    url: 'file:///cache/lake.jpg',
    kind: 'image',
    dispose: vi.fn(),
    // Only this call makes the work below succeed: a plain retry leaves the flag false and fails
    // again.
    useOriginal() {
      isOriginal = true;
    },
    work: async () => {
      if (!isOriginal) throw new Error('Файл превышает ограничения сжатия.');
    },
  };
  render(<PendingAttachments scope={chat} />);
  // Without useOriginal the card has no third button, only retry and remove.
  await act(async () => void enqueueAttachmentJob({ ...task, useOriginal: undefined, name: 'boat.jpg' }));
  await screen.findByText('Файл превышает ограничения сжатия.');
  expect(screen.queryByRole('button', { name: 'Отправить фото без сжатия' })).toBeNull();
  await press('Удалить');
  expect(screen.queryByText('boat.jpg')).toBeNull();

  await act(async () => void enqueueAttachmentJob(task));
  await press('Повторить');
  await press('Отправить фото без сжатия');
  await vi.waitFor(() => expect(screen.queryByText('lake.jpg')).toBeNull());
});

test('a status shows how far it is, and is complete only when the server says so', async () => {
  const story = { id: 'a'.repeat(32), createdAt: 1, expiresAt: 2 };
  let report: Parameters<AttachmentTask['work']>[1] = () => {};
  const work = (_signal: AbortSignal, reporter: typeof report) => {
    // The promise never settles, so the job stays unfinished and the test alone decides what is
    // reported.
    report = reporter;
    return new Promise<void>(() => {});
  };
  render(<PendingAttachments scope={chat} />);
  await act(async () => {
    enqueueAttachmentJob({ scope: chat, name: 'sky.jpg', url: 'a', kind: 'image', dispose() {}, story, work });
  });
  const bar = () => {
    // The spinner in the preview is found as a progressbar too; the pattern leaves it out by its
    // label.
    const shown = screen.queryByRole('progressbar', { name: /^(?!Подготовка вложения)/ });
    return shown && [shown.getAttribute('aria-label'), shown.getAttribute('aria-valuenow')];
  };
  expect(bar()).toEqual(['Подготовка…', null]);
  for (const [phase, completedBytes, shown] of [
    ['uploading', 0, ['Сохраняем…', '0']],
    ['uploading', 8, ['Сохраняем…', '99']],
    ['committing', 8, ['Завершаем сохранение…', '99']],
    ['saved', 8, null],
  ] as const) {
    // With 8 of 8 bytes sent the bar still stops at 99. The card goes on 'saved', although the
    // work is still pending.
    await act(async () => report({ phase, completedBytes, totalBytes: 8 }));
    expect(bar()).toEqual(shown);
  }
  expect(screen.queryByText('sky.jpg')).toBeNull();
});
