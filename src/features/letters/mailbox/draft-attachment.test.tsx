/*
 * Checks in three looks that the title of a recording has the same colour as the cross beside it.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { t } from '@/core/i18n/language';
import { envelopeLooks } from '../looks/look-list';
import { MailboxDraftAttachment } from './draft-attachment';

afterEach(cleanup);

const recording = { id: 'a', name: 'voice.m4a', mime: 'audio/mp4', kind: 'audio', bytes: 3 } as const;

test.each(['s1', 's4', 'j4'] as const)('a recording is as readable as all on the card of %s', async lookId => {
  const { palette } = envelopeLooks[lookId];
  const card = { asset: recording, palette, read: async () => new Uint8Array(3), disabled: false, onRemove: () => {} };
  render(<MailboxDraftAttachment {...card} />);
  // The recording appears only once its bytes have been read and written to a file, so the title
  // has to be awaited.
  const title = await screen.findByText(t('Голосовое сообщение'));
  expect(title.style.color).toBe(screen.getByText('×').style.color);
});
