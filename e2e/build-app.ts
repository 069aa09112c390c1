import { buildBrowserApp } from '../scripts/browser-app';

/** Runs once before the browser tests, however they were started. */
export const setup = buildBrowserApp;
