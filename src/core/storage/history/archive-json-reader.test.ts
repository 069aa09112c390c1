import { expect, test } from 'vitest';
import { createArchiveJsonReader } from './archive-json-reader';

async function read(text: string, pieceLength: number): Promise<unknown> {
  const reader = createArchiveJsonReader(() => {});
  for (let at = 0; at < text.length; at += pieceLength) await reader.push(text.slice(at, at + pieceLength));
  return reader.finish();
}

const long = 'x'.repeat(70_000);
const texts = [
  '[]',
  ' [ ] ',
  '{"rows":[ ],"b":{"c":[1,[2]]},"rows2":[3]}',
  '"[\\"1,2"',
  '12',
  'null',
  '[0,[1,{"a":"]\\\\"}],"\\"[,{"]',
  '{"__proto__":[1],"2":[2],"1":[3],"a":[4],"a":[5]}',
  `["${long}",1,"${long}\\"",[],{"a":"${long}"}]`,
  `{"v":1,"rows":["${long}","${long}"],"end":["${long}",{}]}`,
  // No JSON:
  '',
  '[1,]',
  '[,1]',
  '[1}',
  '{"a":1]',
  '[1][2]',
  '{"a":1[2]}',
  '{[1]:2}',
  '[1,2',
  '{"a":[1,2',
  ']',
  '1,2',
  `["${long}",]`,
  `["${long}",,1]`,
  `["${long}" 1,2]`,
  `${long},1`,
];

test('a text in pieces is read as JSON.parse reads it whole', async () => {
  for (const text of texts) {
    for (const pieceLength of text.length > 100 ? [65_535, 131_075] : [1, 3, 100]) {
      const name = `${text.slice(0, 40)} by ${pieceLength}`;
      let expected: string | undefined;
      try {
        expected = JSON.stringify(JSON.parse(text));
      } catch {
        await expect(read(text, pieceLength), name).rejects.toThrow(SyntaxError);
        continue;
      }
      expect(JSON.stringify(await read(text, pieceLength)), name).toBe(expected);
    }
  }
});
