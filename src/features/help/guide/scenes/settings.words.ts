/*
 * Describes the sections of the settings for the guide, one `control(...)` entry for each thing
 * that can be changed there. The scene is plain data, built once when the module loads, with each
 * text as a Russian and English pair. It reads nothing from the settings themselves, so a section
 * that is moved or renamed has to be followed here by hand.
 */
import { control } from '../control.words';
import type { GuideScene } from '../guide-scene';

/**
 * The quoted labels follow the interface and not the dictionary: «Дополнительно» stands beside
 * “Backup and more”, since the test of the help compares the English quote with what `t` returns
 * for the Russian one. Both texts must also quote the same number of labels, as with the four
 * auras. The list of languages has no quotes, so that test does not notice when it falls behind;
 * it and the word “four” need a change by hand when a language or an aura is added.
 */
export const settings: GuideScene = {
  id: 'settings',
  title: ['Настройки', 'Settings'],
  subtitle: ['Что где меняется', 'What you can change, and where'],
  controls: [
    control(
      'own-profile',
      'people',
      ['Профиль и аккаунт', 'Profile and account'],
      [
        'Ваше имя, фото, обложка и статус. Здесь же можно выйти из профиля.',
        'Your name, photo, cover and story. This is also where you sign out.',
      ],
    ),
    control(
      'themes',
      'photo',
      ['Темы', 'Themes'],
      [
        'Цвета приложения, обои чатов и четыре ауры, от которых зависит вид сообщений: «Это классика», «Мягкий свет», «Объятие», «Тихий шёлк».',
        'The app’s colours, the wallpaper of your chats, and four auras that change how messages look: “A classic”, “Soft light”, “Embrace”, “Quiet silk”.',
      ],
    ),
    control(
      'language',
      'chat',
      ['Язык приложения', 'App language'],
      [
        'Приложение говорит по-русски, по-английски, по-немецки, по-французски и по-итальянски.',
        'The app speaks English, German, French, Italian and Russian.',
      ],
    ),
    control(
      'sounds',
      'speaker',
      ['Звук, звонки', 'Sound, calls'],
      [
        'Мелодии звонков и сообщений, вибрация и разрешение на уведомления. Если «Звуки приложения» выключены, телефон только вибрирует.',
        'Ringtones, message sounds, vibration and permission for notifications. While “App sounds” is off, the phone only vibrates.',
      ],
    ),
    control(
      'security',
      'shield',
      ['Безопасность и данные', 'Security and data'],
      [
        'Здесь можно очистить кэш, разблокировать контакт и включить защиту входа в приложение.',
        'Here you can clear the cache, unblock a contact and turn on the app lock.',
      ],
    ),
    control(
      'backup',
      'file',
      ['Резервная копия', 'Backup'],
      [
        'Раздел «Дополнительно» внизу настроек сохраняет профиль и переписку в файл с паролем. Ключ восстановления храните отдельно: он может понадобиться, если вы забудете пароль аккаунта.',
        '“Backup and more”, at the bottom of the settings, saves your profile and chats to a file with a password. Keep your recovery key apart from it: you may need it if you forget your account’s password.',
      ],
    ),
    control(
      'support',
      'chat',
      ['Помощь и поддержка', 'Help and support'],
      [
        'Чат службы поддержки, помощь в картинках по шагам и этот гид.',
        'The chat with support, help in pictures, step by step, and this guide.',
      ],
    ),
  ],
};
