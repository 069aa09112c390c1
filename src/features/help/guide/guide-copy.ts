/*
 * Gathers the scenes in the order of their chips and picks the text of a pair.
 */
import type { GuideScene, Pair } from './guide-scene';
import { chat } from './scenes/chat.words';
import { composer } from './scenes/composer.words';
import { groups } from './scenes/groups.words';
import { home } from './scenes/home.words';
import { media } from './scenes/media.words';
import { settings } from './scenes/settings.words';
import { stories } from './scenes/stories.words';
import { together } from './scenes/together.words';
import { video } from './scenes/video.words';
import { voice } from './scenes/voice.words';

/**
 * The id of a scene is its key and how it is found, so none may occur twice.
 */
export const guideScenes: readonly GuideScene[] = [
  home,
  chat,
  composer,
  media,
  stories,
  voice,
  video,
  groups,
  together,
  settings,
];

/**
 * Only exactly 'ru' gives Russian.
 */
export const guideCopy = ([russian, english]: Pair, language: string) => (language === 'ru' ? russian : english);
