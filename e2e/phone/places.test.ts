import { openChat, openContacts } from './phone-steps';
import { phoneTest } from './phone-test';

phoneTest('a phone shows where it is', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await anna.press('Действия в разговоре');
  await anna.press('Местоположение');
  // She has refused it.
  await anna.press('Открыть настройки приложения');
  await anna.do('allow', 'android.permission.ACCESS_FINE_LOCATION');
  await anna.press('Обновить');
  await anna.sees(/^Точность/);
  await anna.press('Закрыть');
  await openChat(boris, 'Anna');
  for (const share of [['Отправить точку'], ['Делиться геоданными', 'Отправить геопозицию']]) {
    await anna.press('Действия в разговоре');
    await anna.press('Местоположение');
    for (const name of share) await anna.press(name);
  }
  await boris.sees('Место на карте');
  await boris.sees(/^Осталось 59:/);
  // Her contacts follow her on, whatever page she is on.
  await anna.kill();
  await anna.start();
  await anna.do('allow', 'android.permission.ACCESS_FINE_LOCATION');
  await anna.do('move', { latitude: 55.77, accuracy: 30 });
  await boris.sees('Точность: около 30\u00a0м');
  await openChat(anna, 'Boris');
  // Not that of the page before.
  await anna.sees('Живой момент');
  await anna.press('Закрыть подсказки');
  await anna.press('Перестать делиться');
  await boris.sees('Передача остановлена');
});
