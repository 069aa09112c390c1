import type { IconName } from '@/ui/kit/icons/icon';

/** In Russian, and in English for everybody else. */
export type Pair = readonly [russian: string, english: string];

export type GuideControl = {
  /** Unique in the whole guide. */
  readonly id: string;
  readonly icon: IconName;
  readonly title: Pair;
  readonly detail: Pair;
  readonly gesture: Pair;
};

export type GuideSceneId =
  | 'home'
  | 'chat'
  | 'composer'
  | 'media'
  | 'stories'
  | 'voice'
  | 'video'
  | 'groups'
  | 'together'
  | 'settings';

export type GuideScene = {
  readonly id: GuideSceneId;
  readonly title: Pair;
  readonly subtitle: Pair;
  /** In the order of their numbers, from 1. */
  readonly controls: readonly GuideControl[];
};
