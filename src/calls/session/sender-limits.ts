/*
 * Writes the limits into each encoding of a sender, then reads them back, so that a refusal the
 * device kept quiet about becomes an error.
 */
import type { MediaSender, SenderEncoding } from '@/platform/peer-connection';

/** Holds what a sender sends to `limits`. Fails also where the device reports no refusal. */
export async function limitSender(sender: MediaSender, limits: SenderEncoding): Promise<void> {
  if (holds(sender, limits)) return;
  // A deep copy, so that nothing the sender handed out is changed before setParameters.
  const parameters = JSON.parse(JSON.stringify(sender.getParameters())) as ReturnType<MediaSender['getParameters']>;
  for (const encoding of parameters.encodings) Object.assign(encoding, limits);
  await sender.setParameters(parameters);
  if (!holds(sender, limits)) throw new Error('The sender has kept other limits.');
}

function holds(sender: MediaSender, limits: SenderEncoding): boolean {
  const { encodings } = sender.getParameters();
  const names = Object.keys(limits) as (keyof SenderEncoding)[];
  // Without encodings nothing counts as held.
  return encodings.length > 0 && encodings.every(encoding => names.every(name => encoding[name] === limits[name]));
}
