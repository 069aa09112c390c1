import { bookshelf } from './bookshelf';
import { darkroom } from './darkroom';
import type { EnvelopeLook } from './envelope-look';
import { gardenWindow } from './garden-window';
import type { JointLook } from './joint-look';
import { nightLight } from './night-light';
import { paperMail } from './paper-mail';
import type { SupportLook } from './support-look';
import { twoLamps } from './two-lamps';
import { twoShores } from './two-shores';
import { twoTickets } from './two-tickets';

const support = { s1: paperMail, s2: bookshelf, s3: gardenWindow, s4: nightLight } satisfies Record<
  string,
  SupportLook
>;
const together = { j1: twoLamps, j2: twoShores, j3: darkroom, j4: twoTickets } satisfies Record<string, JointLook>;

export type SupportStyle = keyof typeof support;
export type JointStyle = keyof typeof together;
export type EnvelopeStyleId = SupportStyle | JointStyle;

/** By the names under which a choice is stored. */
export const envelopeLooks = { ...support, ...together } satisfies Record<string, EnvelopeLook>;

/** In the order in which people choose. The first of each mode goes with a light device, the last with a dark one. */
export const envelopeStyles = {
  support: Object.keys(support) as readonly SupportStyle[],
  together: Object.keys(together) as readonly JointStyle[],
};

/** Of letters that help later, and of those that two people open at the same time. */
export type EnvelopeMode = keyof typeof envelopeStyles;
