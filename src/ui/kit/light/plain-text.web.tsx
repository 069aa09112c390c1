import { isValidElement, type ReactNode } from 'react';
import { StyleSheet, type TextStyle } from 'react-native';
import { elementStyle } from './element-style.web';
import type { TextProps } from './plain-text';
import { PlainView } from './plain-view';

const PLAIN = new Set(['children', 'style', 'numberOfLines', 'aria-hidden']);

export function isPlainText(text: TextProps): boolean {
  return Object.keys(text).every(name => PLAIN.has(name)) && isWords(text.children);
}

function isWords(children: ReactNode): boolean {
  if (Array.isArray(children)) return children.every(isWords);
  return typeof children !== 'object' || !children || (isValidElement(children) && children.type === PlainView);
}

/** An element of the browser's own: what a text has for touches and measuring takes longer to make than what it says. */
export function PlainText({ style, numberOfLines: lines, ...rest }: TextProps) {
  const cut = lines && (lines > 1 ? [base.lines, { WebkitLineClamp: lines } as TextStyle] : base.line);
  return <div {...(rest as object)} dir="auto" {...elementStyle([base.text$raw, cut || undefined, style])} />;
}

// What every text begins with. The ending of its name makes it one class, and not one for each line.
const base = StyleSheet.create({
  text$raw: {
    backgroundColor: 'transparent',
    border: '0 solid black',
    boxSizing: 'border-box',
    color: 'black',
    display: 'inline',
    font: '14px System',
    listStyle: 'none',
    margin: 0,
    padding: 0,
    position: 'relative',
    textAlign: 'start',
    textDecoration: 'none',
    whiteSpace: 'pre-wrap',
    wordWrap: 'break-word',
  } as object as TextStyle,
  line: {
    maxWidth: '100%',
    overflow: 'hidden',
    textOverflow: 'ellipsis',
    whiteSpace: 'nowrap',
    wordWrap: 'normal',
  } as object as TextStyle,
  lines: {
    display: '-webkit-box',
    maxWidth: '100%',
    overflow: 'clip',
    textOverflow: 'ellipsis',
    WebkitBoxOrient: 'vertical',
  } as object as TextStyle,
});
