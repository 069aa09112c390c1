// Only the browser's own modules import this.

/** Lets the browser save a file as it saves what people download. */
export function download(file: File): void {
  const url = URL.createObjectURL(file);
  const link = document.createElement('a');
  link.href = url;
  link.download = file.name;
  link.click();
  // The browser reads the address only after this step has ended.
  setTimeout(() => URL.revokeObjectURL(url), 60_000);
}
