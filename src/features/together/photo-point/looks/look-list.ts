import { field } from './field';
import { lightbox } from './lightbox';
import type { PhotoPointLook } from './photo-point-look';
import { tracing } from './tracing';
import { workshop } from './workshop';

/** In the order in which people choose among them. */
export const photoPointLooks = { workshop, lightbox, tracing, field } satisfies Record<string, PhotoPointLook>;

export type PhotoPointStyle = keyof typeof photoPointLooks;
