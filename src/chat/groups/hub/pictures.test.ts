/*
 * Checks how a hub gets a group's wallpaper and cover from scripted server answers: what is kept,
 * which strings pass as pictures, and what happens when the group changes while a request is on
 * its way. Where a change matters, a test sets `server.groups` and refreshes, since the hub
 * compares a reply with its own list.
 */
import { expect, test } from 'vitest';
import { groupOf, newGroupChat, newHub, newPerson } from '../groups.fixture';

const anna = newPerson('Anna');
const START = 'data:image/jpeg;base64,/9j/';
/**
 * The length counts the prefix too, so `picture(400_000)` is 400,000 characters in all.
 */
const picture = (length = 100) => START.padEnd(length, 'A');
const pictures = { hasWallpaper: true, hasCover: true, coverRevision: 2 };
const WALLPAPER = '/api/groups/wallpaper';
const COVER = '/api/groups/cover';

test('a wallpaper is fetched once for each revision, also after a restart', async () => {
  const { hub, server, chat } = await newGroupChat(anna, groupOf([anna], pictures));
  const { id } = chat.summary;
  server.answers[WALLPAPER] = ({ query }) => ({ revision: Number(query.get('revision')), photo: picture() });
  // The second call starts before the first has an answer, so it has to join that load.
  expect(await Promise.all([hub.wallpaper(id), hub.wallpaper(id)])).toEqual([picture(), picture()]);
  hub.close();
  // A new hub has no loads in memory; the picture must come from storage, and the count below
  // stays 1.
  const next = await newHub(server.client);
  await next.initialize();
  expect(await next.wallpaper(id)).toBe(picture());
  expect(server.sent(WALLPAPER)).toHaveLength(1);

  // The group gets another one while the last is on its way.
  server.groups = [groupOf([anna], { ...pictures, revision: 2, wallpaperRevision: 1 })];
  await next.refresh();
  // The list moves on to revision 2 before the answer for 1 arrives, so that answer is refused
  // although it is a good picture.
  server.answers[WALLPAPER] = async () => {
    server.groups = [groupOf([anna], { ...pictures, revision: 3, wallpaperRevision: 2 })];
    await next.refresh();
    return { revision: 1, photo: picture() };
  };
  await expect(next.wallpaper(id)).rejects.toThrow('Chat wallpaper changed.');
  server.answers[WALLPAPER] = () => ({ revision: 2, photo: '' });
  expect(await next.wallpaper(id)).toBe('');
});

// The last two columns tell whether it is taken as a wallpaper and as a cover; only the empty text
// differs.
test.each<[string, string, boolean, boolean]>([
  ['as long as one may be', picture(400_000), true, true],
  ['longer', picture(400_001), false, false],
  ['empty', '', true, false],
  ['with other characters', `${picture()}<`, false, false],
  ['of another kind', 'data:image/png;base64,/9j/', false, false],
])('a picture %s', async (_name, photo, isWallpaper, isCover) => {
  const { hub, server, chat } = await newGroupChat(anna, groupOf([anna], pictures));
  server.answers[WALLPAPER] = () => ({ revision: 0, photo });
  server.answers[COVER] = () => ({ revision: 2, photo });
  const isTaken = (load: Promise<string>) =>
    load.then(
      taken => taken === photo,
      () => false,
    );
  expect(await isTaken(hub.wallpaper(chat.summary.id))).toBe(isWallpaper);
  expect(await isTaken(hub.cover(chat.summary.id))).toBe(isCover);
});

test('a cover is for members, and only the present one is shown', async () => {
  const { hub, server, chat } = await newGroupChat(anna, groupOf([anna], pictures));
  server.answers[COVER] = async () => {
    server.groups = [groupOf([anna], { ...pictures, revision: 2, coverRevision: 3 })];
    await hub.refresh();
    return { revision: 2, photo: picture() };
  };
  await expect(hub.cover(chat.summary.id)).rejects.toThrow('Состав или настройки чата изменились. Обновите чат.');
  await expect(hub.cover('0')).rejects.toThrow('Нет доступа к общему чату.');
});
