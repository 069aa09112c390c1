// What is needed to read videos, loaded in one piece with the first of them.
export { ALL_FORMATS, CustomSource, Input } from 'mediabunny';
