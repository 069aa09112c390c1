/*
 * Finds the Russian texts in source files by walking their syntax trees. Folders are first
 * narrowed down to the files that count, then each file is parsed and its strings, JSX texts and
 * templates are gathered with their lines. Comments that begin with "untranslated" take out what
 * they cover.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { type ParserPlugin, parse } from '@babel/parser';

/** `problem` says why the catalogue can't translate the text as it stands in the code. */
export type RussianText = { text: string; file: string; line: number; problem?: string };

type Node = { type: string; loc: { start: { line: number } }; leadingComments?: Comment[] } & Record<string, unknown>;
type Comment = { value: string; start: number; loc: { start: { line: number }; end: { line: number } } };

/**
 * ё lies outside the range а-я, so it is named by itself; the flag brings in the capitals.
 */
const CYRILLIC = /[а-яё№]/i;
const UNTRANSLATED = /^[\s*]*untranslated\b/;
const NOT_TRANSLATED_FILE = /\.(words|test|fixture|memory)\.tsx?$|\.d\.ts$|\/gallery\/entries\//;

/** The files below `paths` whose Russian texts belong in the catalogue. */
export function filesWithTexts(paths: readonly string[]): string[] {
  return paths.flatMap(path => {
    // A file that is named directly passes the same filter as one found in a folder.
    if (!statSync(path).isDirectory()) return /\.tsx?$/.test(path) && !NOT_TRANSLATED_FILE.test(path) ? [path] : [];
    const inside = readdirSync(path)
      .filter(name => name !== 'node_modules' && name !== 'generated' && !name.startsWith('.'))
      .sort();
    return filesWithTexts(inside.map(name => join(path, name)));
  });
}

export function russianTextsOf(file: string): RussianText[] {
  try {
    return findRussianTexts(readFileSync(file, 'utf8'), file);
  } catch (error) {
    // A file that fails becomes an entry of its own, so the search goes on through the others.
    return [{ text: file, file, line: 1, problem: `can't be read: ${(error as Error).message}` }];
  }
}

/** Every Russian string of a module, except names of members, types, and what an "untranslated" comment covers. */
export function findRussianTexts(code: string, file: string): RussianText[] {
  if (!CYRILLIC.test(code)) return [];
  // Only .tsx files get the JSX plugin: in a .ts file `<T>value` is a type assertion, which JSX
  // would take for an element.
  const plugins: ParserPlugin[] = file.endsWith('x') ? ['typescript', 'jsx'] : ['typescript'];
  const tree = parse(code, { sourceType: 'module', errorRecovery: true, plugins });
  const marks = ((tree.comments ?? []) as Comment[]).filter(comment => UNTRANSLATED.test(comment.value));
  const markedLines = new Set(marks.map(mark => mark.loc.start.line));
  // A comment behind code belongs to its line only, though the parser also hangs it on the next statement.
  const standsAlone = (comment: Comment) => /(^|\n)[\s{]*$/.test(code.slice(0, comment.start));
  const markedNextLines = new Set(marks.filter(standsAlone).map(mark => mark.loc.end.line + 1));
  const found: RussianText[] = [];

  const add = (node: Node, text: string, problem?: string) => {
    const line = node.loc.start.line;
    if (!CYRILLIC.test(text) || markedLines.has(line) || markedNextLines.has(line)) return;
    found.push({ text, file, line, ...(problem ? { problem } : {}) });
  };
  const visit = (node: Node) => {
    // Leaving here skips the whole statement or expression under the mark, however many lines it
    // has. `includes` compares by identity, so it needs the parser to hang the same comment
    // objects on nodes as it lists for the tree.
    if (node.leadingComments?.some(comment => marks.includes(comment) && standsAlone(comment))) return;
    if (node.type === 'TSLiteralType') return;
    if (node.type === 'StringLiteral') add(node, node.value as string);
    if (node.type === 'JSXText') add(node, (node.value as string).trim().replace(/\s*\n\s*/g, ' '));
    if (node.type === 'TemplateLiteral') {
      const pieces = (node.quasis as { value: { cooked: string } }[]).map(piece => piece.value.cooked);
      // Each value becomes its number in braces: `Привет, ${name}!` gives "Привет, {0}!". Strings
      // inside the values are still visited below.
      const text = pieces.map((piece, index) => (index ? `{${index - 1}}${piece}` : piece)).join('');
      add(node, text, pieces.length > 1 ? "a value inside: write t('… {0} …', [value])" : undefined);
    }
    // A plain key such as `Имя` in `{ Имя: 1 }` is a name and is passed over, while a computed key
    // is an expression and is searched.
    const isNamed = 'key' in node && !node.computed;
    for (const [name, child] of Object.entries(node)) {
      if (name === 'loc' || name.endsWith('Comments') || (name === 'key' && isNamed)) continue;
      for (const part of Array.isArray(child) ? child : [child]) if (isNode(part)) visit(part);
    }
  };
  visit(tree.program as unknown as Node);
  return found;
}

/**
 * Tells nodes from the plain values, nulls and helper objects that also sit in a node's fields.
 */
function isNode(value: unknown): value is Node {
  return typeof value === 'object' && value !== null && 'type' in value && 'loc' in value;
}
