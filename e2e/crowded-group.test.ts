import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message, messageField, write } from './chat-steps';
import { crowdedGroup } from './crowded-group';
import { restOfRows, watchDrawnRows } from './drawn-rows';
import { openGroup } from './group-steps';

const MEMBERS = Array.from({ length: 49 }, (_, place) => `Guest${place + 1}`);

browserTest(
  'in a group of 50 with 5,000 messages, a new one draws one row, and the end is found from afar',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: MEMBERS, fill: crowdedGroup(5000) });
    const boris = await open(MEMBERS[0]!, { account: true });
    await watchDrawnRows(anna);
    for (const page of [anna, boris]) await openGroup(page, 'Friends');
    await message(anna, 'No. 5000:').waitFor();
    await restOfRows(anna);
    await write(boris, 'Are you there?');
    await message(anna, 'Are you there?').waitFor();
    expect(await restOfRows(anna)).toHaveLength(1);

    await anna.getByRole('button', { name: 'Поиск в переписке' }).click();
    await anna.getByRole('textbox', { name: 'Поиск в переписке' }).fill('no. 77');
    await message(anna, 'No. 779:').waitFor();
    await anna.getByRole('button', { name: 'Закрыть поиск' }).click();
    await anna.getByRole('button', { name: 'В конец чата' }).click();
    const distance = async () => {
      const { y = 0, height = 0 } = (await message(anna, 'Are you there?').boundingBox()) ?? {};
      return Math.abs((await messageField(anna).boundingBox())!.y - y - height);
    };
    await anna.waitForTimeout(2500);
    await expect.poll(distance).toBeLessThan(30);
  },
);
