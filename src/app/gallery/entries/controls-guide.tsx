/*
 * Puts the controls guide of the help section into the gallery as it is.
 */
import { ControlsGuide } from '@/features/help/guide/controls-guide';
import type { GalleryEntry } from '../entries';

export const entry: GalleryEntry = { title: 'Controls guide', draw: () => <ControlsGuide /> };
