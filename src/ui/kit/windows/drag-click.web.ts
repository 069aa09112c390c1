function swallow(event: Event): void {
  event.stopPropagation();
  event.preventDefault();
}

export function ignoreClickOfDrag(): void {
  document.addEventListener('click', swallow, true);
  // The click belongs to the same event of the mouse; a later one is meant.
  setTimeout(() => document.removeEventListener('click', swallow, true));
}
