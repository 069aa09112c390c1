/**
 * Makes something that is pressed a link, also for a browser's keyboard: that passes by what is part of a text, unless it is told
 * not to, and presses only links of the browser's own.
 */
export function linkProps(open: () => void): { accessibilityRole: 'link'; onPress: () => void } {
  const keys = {
    tabIndex: 0,
    onKeyDown(event: KeyboardEvent) {
      if (event.key === 'Enter') open();
    },
  };
  return { accessibilityRole: 'link', onPress: open, ...keys };
}
