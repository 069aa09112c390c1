function swallow(event: Event): void {
  event.stopPropagation();
  event.preventDefault();
}

export function ignoreClickOfDrag(): void {
  document.addEventListener('click', swallow, true);
  // The click belongs to the same event of the mouse; a later one is meant.
  setTimeout(() => document.removeEventListener('click', swallow, true));
}

let isPressedSince = false;

function press(): void {
  isPressedSince = true;
}

function judge(event: MouseEvent): void {
  // The keyboard's clicks count as 0, and the second half of a double one as 2.
  if (event.detail === 0) return;
  if (event.detail > 1 || !isPressedSince) {
    swallow(event);
    return;
  }
  document.removeEventListener('pointerdown', press, true);
  document.removeEventListener('click', judge, true);
}

export function ignoreClicksFromBefore(): void {
  isPressedSince = false;
  document.addEventListener('pointerdown', press, true);
  document.addEventListener('click', judge, true);
}
