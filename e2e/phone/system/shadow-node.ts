import type { Frame } from './layout';

export type Props = Record<string, unknown>;

/** What all versions of one element share. */
export type Family = {
  readonly tag: number;
  readonly handle: unknown;
  /** How far a list is scrolled, and what a field holds: the views keep that, not React. */
  scrolled: { x: number; y: number };
  text?: string;
  edits: number;
  frame?: Frame;
  /** Where the letters of a text or a field lie in it. */
  inner?: Frame;
  parent?: ShadowNode;
};

/** One element of the screen as React has described it. It never changes: news make a new one. */
export class ShadowNode {
  constructor(
    readonly name: string,
    readonly family: Family,
    readonly props: Props,
    readonly children: ShadowNode[],
  ) {}

  get tag(): number {
    return this.family.tag;
  }

  /** What people read in it. */
  text(): string {
    if (this.name === 'RCTRawText') return String(this.props.text ?? '');
    return this.children.map(child => child.text()).join('');
  }

  *all(): Generator<ShadowNode> {
    yield this;
    for (const child of this.children) yield* child.all();
  }
}
