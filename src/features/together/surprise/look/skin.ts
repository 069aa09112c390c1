import { type ActivityLayout, useActivityLayout } from '../../frame/activity-layout';
import { useActivityAppearance } from '../../frame/activity-styles';
import type { RoleStyle } from '../../frame/looks/activity-looks';

/** What the pages of one look have in common. */
type Dress = {
  bg: string;
  /** Of framed buttons, and of the plate under them. */
  paper: string;
  ink: string;
  heading: string;
  muted: string;
  line: string;
  accent: string;
  /** On main buttons. */
  on: string;
  /** What is chosen, and a ticked box. */
  chosen: string;
  ticked: string;
  /** Of titles. */
  font: 'serif' | 'sans-serif';
  /** Free at both sides of a page. */
  inset: number;
  /** How large the picture of a task is, in the looks that have some. */
  task?: { width: number; height: number };
};

/** The look of a surprise now, for everything that is drawn in it. Lengths go through `px`. */
export type RolesSkin = Dress & { id: RoleStyle; layout: ActivityLayout; px: (units: number) => number };

const dresses: { readonly [look in RoleStyle]: Dress } = {
  workshop: {
    bg: '#f3d9b8',
    paper: '#f3dfc7',
    ink: '#251b0c',
    heading: '#2d3e1a',
    muted: '#3c3825',
    line: '#d0b694',
    accent: '#c89a51',
    on: '#242713',
    chosen: '#565b2d',
    ticked: '#4b592d',
    font: 'serif',
    inset: 10,
    task: { width: 62, height: 47 },
  },
  theatre: {
    bg: '#211b28',
    paper: '#f0deca',
    ink: '#201916',
    heading: '#f7e9d8',
    muted: '#44382f',
    line: '#c4a98b',
    accent: '#ce994f',
    on: '#2b160a',
    chosen: '#885424',
    ticked: '#90571e',
    font: 'serif',
    inset: 4,
  },
  garden: {
    bg: '#f3eade',
    paper: '#f8efe7',
    ink: '#211b18',
    heading: '#17130e',
    muted: '#49413b',
    line: '#d6cbbd',
    accent: '#4a6235',
    on: '#fffaf3',
    chosen: '#4a6235',
    ticked: '#415b2e',
    font: 'sans-serif',
    inset: 7,
  },
  print: {
    bg: '#f8eddd',
    paper: '#faeede',
    ink: '#122455',
    heading: '#112d70',
    muted: '#25375a',
    line: '#d6c6b3',
    accent: '#142c86',
    on: '#fff8eb',
    chosen: '#dc5147',
    ticked: '#e96156',
    font: 'serif',
    inset: 8,
    task: { width: 42, height: 34 },
  },
};

export function useRolesSkin(): RolesSkin {
  const { id } = useActivityAppearance('surprise');
  const layout = useActivityLayout();
  return { ...dresses[id], id, layout, px: layout.px };
}
