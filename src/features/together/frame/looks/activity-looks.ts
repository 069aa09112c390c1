/*
 * Gathers the looks of both kinds of activity, takes the style names from their keys, and joins
 * them for lookup by name, so a look added to a set extends the types too.
 */
import type { ActivityLook } from './activity-look';
import { cinema } from './cinema';
import { contact } from './contact';
import { garden } from './garden';
import { print } from './print';
import { route } from './route';
import { stage } from './stage';
import { theatre } from './theatre';
import { workshop } from './workshop';

/** In the order in which people choose among them. */
export const roleLooks = { workshop, theatre, garden, print } satisfies Record<string, ActivityLook>;
export const challengeLooks = { cinema, route, contact, stage } satisfies Record<string, ActivityLook>;

export type RoleStyle = keyof typeof roleLooks;
export type ChallengeStyle = keyof typeof challengeLooks;
export type ActivityStyle = RoleStyle | ChallengeStyle;

/**
 * Names must differ between the two sets: for a shared one the challenge's look would win.
 */
export const activityLooks: Readonly<Record<ActivityStyle, ActivityLook>> = { ...roleLooks, ...challengeLooks };
