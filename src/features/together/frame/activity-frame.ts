import type { ImageSourcePropType } from 'react-native';
import { artwork } from '@/platform/artwork';
import { challengeScenes, type Head, roleScenes } from './looks/activity-look';
import { type ActivityStyle, activityLooks, roleLooks } from './looks/activity-looks';

/** The head of one scene in one look, with its pictures. */
export type ActivityFrame = Omit<Head, 'bridge' | 'logo'> & {
  ink: string;
  /** As wide as the screen, from its top down to `depth`. */
  art: ImageSourcePropType;
  depth: number;
  bridge?: { picture: ImageSourcePropType; height: number };
  logo?: { picture: ImageSourcePropType } & NonNullable<Head['logo']>;
};

const frames = new Map<string, ActivityFrame>();

/** A scene that the look doesn't know has the head of the first page. The same frame is the same object. */
export function activityFrame(style: ActivityStyle, scene = 'audience'): ActivityFrame {
  const known: readonly string[] = style in roleLooks ? roleScenes : challengeScenes;
  const wanted = scene === 'list' ? 'empty' : scene === 'info' ? 'review' : scene;
  const id = known.includes(wanted) ? wanted : 'audience';
  const name = `activity-reference/${style}-${id}`;
  const made = frames.get(name);
  if (made) return made;
  const { ink, head, scenes } = activityLooks[style];
  const { bridge, logo, ...rest } = { ...head, ...scenes?.[id] };
  const frame = {
    ...rest,
    ink,
    art: artwork(name),
    depth: rest.depth ?? rest.body,
    bridge: bridge ? { picture: artwork(`${name}-continuation`), height: bridge } : undefined,
    logo: logo && { picture: artwork(`${name}-rivu`), ...logo },
  };
  frames.set(name, frame);
  return frame;
}
