import { expect } from 'vitest';
import { startGroupPhone } from '@/chat/groups/phones.fixture';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { openNewGroup } from './group-steps';
import { openChat } from './home-steps';
import { fillPhone, People } from './people';

browserTest(
  'people plan an event, and whom it is for learns nothing',
  async ({ open }) => {
    const everybody = ['Anna', 'Boris', 'Clara', 'Dora'];
    const visit = (name: string) =>
      open(name, { account: true, contacts: everybody.filter(contact => contact !== name) });
    const [anna, boris, clara, dora] = [
      await visit('Anna'),
      await visit('Boris'),
      await visit('Clara'),
      await visit('Dora'),
    ];
    await openNewGroup('Party', anna, { Boris: boris, Clara: clara });

    await button(anna, 'Действия в разговоре').click();
    await button(anna, 'Полезное вместе').click();
    await button(anna, 'Сговорились').click();
    await anna.getByTestId('experiment-title').fill('Birthday of Dora');
    await anna.getByTestId('experiment-item-0').fill('Cake');
    await button(anna, '+ Добавить дело').click();
    await anna.getByTestId('experiment-item-1').fill('Candles');
    await button(anna, 'Порядок дел · Candles').click();
    await button(anna, '↑ Выше').click();
    await button(anna, 'Опубликовать').dblclick();
    await anna.getByTestId('experiment-role-0').getByText('Candles').waitFor();

    await button(boris, 'Открыть').click();
    await button(clara, 'Открыть').click();
    await button(boris, '+ Добавить дело').click();
    await boris.getByTestId('experiment-append-input').fill('Songs');
    await boris.getByTestId('experiment-append-send').click();
    await clara.getByTestId('experiment-role-2').getByText('Songs').waitFor();

    // Both take the candles at once: one of them gives way.
    const claims = await Promise.all(
      [anna, boris].map(page => page.waitForSelector('[data-testid=experiment-claim-0]')),
    );
    await Promise.all(claims.map(claim => claim.evaluate((button: HTMLElement) => button.click())));
    await button(anna, 'Уступить дело').waitFor();
    await button(boris, 'Уступить дело').click();
    await button(anna, 'Моё дело').click();
    await button(anna, 'Освободить дело').click();
    await anna.getByTestId('roles-confirm-release-accept').click();
    await boris.getByRole('button', { name: 'Беру', exact: true, description: 'Candles' }).click();
    await anna.getByTestId('experiment-claim-1').click();
    await clara.getByTestId('experiment-claim-2').click();
    await clara.getByTestId('experiment-ready').waitFor();

    // Whoever leaves frees what they had taken, also when they come back, and the event goes on.
    await button(clara, 'К событиям').click();
    await button(clara, 'Настройки чата').click();
    await button(clara, 'Выйти из чата').click();
    await button(clara, 'Подтвердить').click();
    await button(anna, 'К событиям').click();
    await button(anna, 'Настройки чата').click();
    await button(anna, 'Добавить').click();
    await anna.getByRole('checkbox', { name: 'Clara' }).click();
    await button(anna, 'Добавить').click();
    await button(clara, 'Принять').click();
    await button(anna, 'Меню участника Clara').waitFor();
    await button(anna, 'Закрыть').last().click();
    await button(anna, 'Открыть').click();
    await anna.getByTestId('experiment-claim-2').click();
    await boris.getByTestId('experiment-ready').waitFor();
    expect(await clara.getByText(/RIVU/).count()).toBe(0);
    expect(await dora.getByText(/Party|Birthday/).count()).toBe(0);
  },
  // What a phone was asking for just when somebody left the group.
  { expected: /status of 40[49]/ },
);

browserTest('a request for help is answered from its card; what nobody can do any more is only shown', async stage => {
  const people = new People(stage.server);
  const anna = await stage.open('Anna');
  await fillPhone(anna, new URL('/', stage.server.url), await people.phoneOf('Anna', ['Boris']));
  const boris = await startGroupPhone('Boris', { url: stage.server.url } as never, await people.phoneOf('Boris', []));
  await anna.goto('/');
  await openChat(anna, 'Boris');
  const [contact] = await boris.contacts.listContacts();
  const { conversation } = await boris.dialog({ key: contact!.publicKey });
  const own = conversation.publicKey;
  const both = [{ publicKey: own }, { publicKey: contact!.publicKey }];
  for (const [tool, title] of [
    ['cook', 'Soup'],
    ['help', 'The router is down'],
  ] as const) {
    await conversation.sendText(encodeExperiment(createExperiment(tool, title, '', ['Salt'], both, own)));
  }
  await anna.getByText('Soup').waitFor();
  await anna.getByRole('button', { name: /Открыть$/ }).click();
  await button(anna, 'Я помогу').click();
  await button(anna, 'Сейчас не смогу').click();
  await button(anna, 'Я помогу').waitFor();
  await expect.poll(() => conversation.messages.length).toBe(4);
  const request = conversation.messages.find(({ text }) => text.includes('The router is down'))!;
  await conversation.deleteMessages([request], 'all');
  await anna.getByTestId('experiment-status').getByText('Сообщение удалено.').waitFor();
});
