import { themePreference } from '@/ui/theme/theme-preference';

const LIGHT = ['#ffb8cc', '#83dfbc', '#b4d1ff', '#f9c28f', '#dec4ff', '#88dbe9', '#ffc0ef', '#ded08a'];
const DEEP = ['#a5214d', '#086b4e', '#205bb0', '#94500d', '#773da6', '#006778', '#933c80', '#746117'];
/** The golden angle: however many members there are, neighbours look different. */
const TURN = 137.508;

/** In which colour the name of a member is written. It depends on the theme. */
export function groupMemberColor(index: number): string {
  const place = Math.max(0, Math.floor(index));
  const isDark = themePreference() === 'dark';
  return (isDark ? LIGHT : DEEP)[place] ?? `hsl(${(place * TURN) % 360},75%,${isDark ? 88 : 23}%)`;
}
