import type { ViewProps } from 'react-native';

const ids = new Map<string, string>();

/** A browser takes the hint from an element of the page, and `react-native-web` knows none of its own. */
export function hintProps(hint: string | undefined): ViewProps {
  return hint ? ({ 'aria-describedby': idOf(hint) } as ViewProps) : {};
}

function idOf(hint: string): string {
  const known = ids.get(hint);
  if (known !== undefined) return known;
  const id = `hint-${ids.size}`;
  const element = document.createElement('span');
  element.id = id;
  element.hidden = true;
  element.textContent = hint;
  document.body.append(element);
  ids.set(hint, id);
  return id;
}
