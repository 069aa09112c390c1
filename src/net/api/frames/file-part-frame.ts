import { FilePartNeedsJSON, InvalidFilePartFrame } from '../client/request-errors';

/** Reads the binary reply of a file-part read: one box, or with `parts` a list of them. */
export async function readFilePartFrame(
  response: Response,
  _id: string,
  _part: number,
  askedForJSON: boolean,
  _parts?: readonly number[],
  _progress?: (bytes: number) => void,
): Promise<object> {
  if (!askedForJSON && !response.headers.has('content-length')) throw new FilePartNeedsJSON();
  throw new InvalidFilePartFrame();
}
