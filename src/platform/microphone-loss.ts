/** The phone's own service reports it, with the name of who was recording. */
export function watchMicrophoneLoss(_listener: () => void): () => void {
  return () => {};
}
