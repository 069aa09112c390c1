import { accessSync, constants, existsSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';
import { installPackages } from './debian-packages.mjs';
import { PlainFailure } from './plain-failure';

const WHOLE_NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
/** Without windows of its own: a page costs half as much in it. It shows no notices and asks for no permissions. */
const LIGHT_NAME = 'chromium-headless-shell';
const MISSING = 'Chromium is missing: install it (Debian: apt install chromium), or name its program in RIVU_CHROMIUM.';

/** The program of the setting RIVU_CHROMIUM, or the first one on PATH. */
export function findChromium(): string {
  const chosen = process.env.RIVU_CHROMIUM;
  if (chosen && !existsSync(chosen)) throw new PlainFailure(`RIVU_CHROMIUM names no program: ${chosen}`);
  const found = chosen || [...WHOLE_NAMES, LIGHT_NAME].map(programOnPath).find(Boolean);
  if (!found) throw new PlainFailure(MISSING);
  return found;
}

/** Whether it shows notices, and asks whether a page may use a device. */
export const isChromiumWhole = (): boolean => basename(findChromium()) !== LIGHT_NAME;

/** The light one, if it is there. */
export function findLightChromium(): string {
  return (!process.env.RIVU_CHROMIUM && programOnPath(LIGHT_NAME)) || findChromium();
}

/** Finds Chromium, or installs Debian's packages where that is allowed. */
export async function provideChromium(): Promise<string> {
  const isThere = WHOLE_NAMES.some(programOnPath) && programOnPath(LIGHT_NAME);
  // The tests can do without the light one, so nothing hangs on it.
  if (!process.env.RIVU_CHROMIUM && !isThere) await installPackages('Chromium', ['chromium', LIGHT_NAME]);
  return findChromium();
}

function programOnPath(name: string): string | undefined {
  const places = (process.env.PATH ?? '').split(delimiter).map((folder: string) => join(folder, name));
  return places.find((place: string) => {
    try {
      accessSync(place, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
