import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';
import { twoChats } from './picked-files';
import { takeDevicesAway } from './received-media';

type Camera = typeof import('react') &
  typeof import('react-dom/client') &
  typeof import('@/screens/media/capture/native-capture') &
  typeof import('@/chat/media/prepare/attachment') &
  typeof import('@/net/api/records/story-quality') &
  typeof import('@/platform/window-frame');
declare const camera: Camera;

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true, disabled: false });

browserTest('a round video is recorded, sent and played where it stands', async stage => {
  const [anna, boris] = await twoChats(stage);
  await anna.context().grantPermissions(['microphone', 'camera']);
  await button(anna, 'Записать круглое видео').click();
  await button(anna, 'Начать запись видео').click();
  await anna.getByText(/0:(0[3-9]|[1-5]\d) . 1:00/).waitFor();
  await button(anna, 'Остановить запись видео').click();
  // Seen once more before it leaves.
  await button(anna, 'Перезаписать').waitFor();
  await button(anna, 'Отправить').last().click();

  const play = button(boris, 'Воспроизвести видео');
  await play.waitFor();
  await boris.getByText(/^0:\d\d$/).waitFor();
  // It may be over before anybody has looked.
  await boris.evaluate(() => document.addEventListener('ended', () => (document.title = 'Seen'), true));
  await play.click();
  await expect.poll(() => boris.title()).toBe('Seen');
});

browserTest('a round video whose camera is taken away is seen to end', async stage => {
  const [anna] = await twoChats(stage);
  await anna.context().grantPermissions(['microphone', 'camera']);
  await button(anna, 'Записать круглое видео').click();
  await button(anna, 'Начать запись видео').click();
  await anna.getByText(/0:0\d . 1:00/).waitFor();
  await takeDevicesAway(anna);
  await anna.getByRole('alert').waitFor();
  await button(anna, 'Повторить').waitFor();
  await button(anna, 'Закрыть').click();
  await anna.getByRole('textbox', { name: 'Сообщение' }).waitFor();
});

browserTest('a photo is taken for a story, with words, and can be sent again after a failure', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await anna.context().grantPermissions(['microphone', 'camera']);
  await anna.setContent('<meta name="viewport" content="width=device-width">');
  await loadModules(
    anna,
    'camera',
    `export { createElement } from 'react';
    export { createRoot } from 'react-dom/client';
    export { initialInsets, InsetsProvider } from '@/platform/window-frame';
    export { NativeCapture } from '@/screens/media/capture/native-capture';
    export { prepareNativeAttachment } from '@/chat/media/prepare/attachment';
    export { DEFAULT_STORY_QUALITY, storyCompressionPolicy } from '@/net/api/records/story-quality';`,
  );
  await anna.evaluate(() => {
    const quality = camera.DEFAULT_STORY_QUALITY;
    let attempts = 0;
    const nothing = () => {};
    const host = document.body.appendChild(document.createElement('div'));
    const screen = camera.createElement(camera.NativeCapture, {
      recipients: 2,
      quality,
      onRetryQuality: nothing,
      onClose: nothing,
      async onReady(file) {
        if (!attempts++) throw new Error('No space left');
        const settings = { version: 1, revision: 1, photo: 'standard', video: '480p' } as const;
        const policy = camera.storyCompressionPolicy(quality, 'image');
        const { meta } = await camera.prepareNativeAttachment(file, settings, new AbortController().signal, policy);
        document.title = `${meta.mime} ${meta.caption} ${meta.bytes > 1000}`;
      },
    });
    const frame = { initialMetrics: camera.initialInsets };
    camera.createRoot(host).render(camera.createElement(camera.InsetsProvider, frame, screen));
  });
  await button(anna, 'Режим фото').click();
  await button(anna, 'Сделать фото').click();
  await anna.getByRole('textbox').fill('The lake');
  await button(anna, 'Ок!').click();
  await anna.getByText('No space left').waitFor();
  await button(anna, 'Ок!').click();
  await expect.poll(() => anna.title()).toBe('image/jpeg The lake true');
  // The camera is there for the next one.
  await button(anna, 'Сделать фото').waitFor();
});
