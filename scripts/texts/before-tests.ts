import { packTexts } from '../browser-app';

/** Runs once before tests, however they were started: they import the packed translations. */
export const setup = packTexts;
